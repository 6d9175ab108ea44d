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
const fineEnough = 2; // device pixels per CSS pixel from which no smoothing is needed

/**
 * Draws the scene with antialiasing where the device is fast enough. Without a graphics chip
 * antialiasing costs more than everything else, so there a moving picture is drawn without it and
 * smoothed once it rests. The canvas itself has no antialiasing, because that can't be switched off
 * later.
 */
export class SmoothPictures {
  /** Of the last picture. */
  drawCalls = 0;
  triangles = 0;
  private readonly renderer: WebGLRenderer;
  private picture: WebGLRenderTarget | undefined;
  private drawnAt = 0;
  private slowFrames = 0;
  private rough = false;
  /** True without a graphics chip. */
  private readonly software: boolean;

  constructor(renderer: WebGLRenderer) {
    this.renderer = renderer;
    this.software = isSoftwareRenderer(rendererName(renderer));
  }

  /** Draws a frame. Decides from the time since the last one whether to smooth it. */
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

  /** Redraws an unsmoothed picture with antialiasing once it hasn't changed for a while. */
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

/**
 * Creates a render target with the same colour values as the canvas, so that smoothing changes only
 * edges.
 */
function displayPicture(width: number, height: number): WebGLRenderTarget {
  const picture = new WebGLRenderTarget(width, height, { samples: 4, colorSpace: SRGBColorSpace });
  picture.texture.internalFormat = "RGBA8";
  // three.js writes display colours only to the canvas and to WebXR render targets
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
