import {
  BufferGeometry,
  type Camera,
  Float32BufferAttribute,
  Mesh,
  OrthographicCamera,
  RawShaderMaterial,
  type Scene,
  SRGBColorSpace,
  Vector2,
  type WebGLRenderer,
  WebGLRenderTarget,
} from "three";
import { isSoftwareRenderer, rendererName } from "./graphicsChip.ts";

const restPause = 250; // ms without a change before a rough picture is drawn again
const slowFrame = 30; // ms from frame to frame
const patience = 4; // slow frames in a row
const fineEnough = 2; // device pixels per CSS pixel that need no smoothing

/**
 * Draws the scene with smooth edges wherever the device can afford it. Without a graphics chip that
 * costs more than all the rest, so there a moving picture is rough, and smoothed once it rests. The
 * canvas has no smoothing of its own, since that could never be switched off again.
 */
export class SmoothPictures {
  /** What the last picture took. */
  drawCalls = 0;
  triangles = 0;
  private readonly renderer: WebGLRenderer;
  private picture: WebGLRenderTarget | undefined;
  private drawnAt = 0;
  private slowFrames = 0;
  private rough = false;
  /** There is no graphics chip. */
  private readonly software: boolean;

  constructor(renderer: WebGLRenderer) {
    this.renderer = renderer;
    this.software = isSoftwareRenderer(rendererName(renderer));
  }

  /** Draws a frame of what may be a moving picture. */
  drawFrame(scene: Scene, camera: Camera): void {
    const pause = performance.now() - this.drawnAt;
    this.drawnAt += pause;
    if (pause < slowFrame) this.slowFrames = 0;
    else if (pause < restPause) this.slowFrames++;

    const fine = this.renderer.getPixelRatio() >= fineEnough;
    this.rough = !fine && (this.software || this.slowFrames >= patience);
    if (fine || this.rough) this.draw(scene, camera);
    else this.drawSmooth(scene, camera);
  }

  /** Smooths a rough picture that has been standing still for a while. */
  drawAtRest(scene: Scene, camera: Camera): void {
    if (!this.rough || performance.now() - this.drawnAt < restPause) return;
    this.rough = false;
    this.drawSmooth(scene, camera);
  }

  private draw(scene: Scene, camera: Camera): void {
    this.renderer.render(scene, camera);
    const { calls, triangles } = this.renderer.info.render;
    this.drawCalls = calls;
    this.triangles = triangles;
  }

  private drawSmooth(scene: Scene, camera: Camera): void {
    const { renderer } = this;
    const { x: width, y: height } = renderer.getDrawingBufferSize(new Vector2());
    this.picture ??= displayPicture(width, height);
    this.picture.setSize(width, height);
    renderer.setRenderTarget(this.picture);
    this.draw(scene, camera);
    renderer.setRenderTarget(null);
    sheet.material.uniforms.picture!.value = this.picture.texture;
    renderer.render(sheet, flat);
  }

  dispose(): void {
    this.picture?.dispose();
    this.picture = undefined;
    sheet.geometry.dispose();
    sheet.material.dispose();
  }
}

/** A picture that holds the very values of the canvas, so that smoothing changes nothing but edges. */
function displayPicture(width: number, height: number): WebGLRenderTarget {
  const picture = new WebGLRenderTarget(width, height, { samples: 4, colorSpace: SRGBColorSpace });
  picture.texture.internalFormat = "RGBA8";
  // the renderer writes display colours only to the canvas and to the pictures of a headset
  return Object.assign(picture, { isXRRenderTarget: true });
}

const flat = new OrthographicCamera();
const sheet = new Mesh(
  new BufferGeometry().setAttribute(
    "position",
    new Float32BufferAttribute([-1, 3, 0, -1, -1, 0, 3, -1, 0], 3),
  ),
  new RawShaderMaterial({
    uniforms: { picture: { value: null } },
    vertexShader: `
      attribute vec3 position;
      varying vec2 place;
      void main() {
        place = position.xy * 0.5 + 0.5;
        gl_Position = vec4(position, 1.0);
      }`,
    fragmentShader: `
      precision mediump float;
      uniform sampler2D picture;
      varying vec2 place;
      void main() {
        gl_FragColor = texture2D(picture, place);
      }`,
    depthTest: false,
    depthWrite: false,
  }),
);
sheet.frustumCulled = false;
