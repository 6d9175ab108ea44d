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

const samples = 4;
const restPause = 250; // ms without a change before a picture is drawn again, smoothly
const slowFrame = 30; // ms from frame to frame
const patience = 4; // slow frames in a row

/**
 * Draws with smooth edges through a multisampled picture of its own. The canvas itself has none: it
 * could never be switched off again, and on a device without a graphics chip it costs most of the
 * frame rate. There only a picture that has come to rest is smoothed.
 */
export class SmoothPictures {
  private readonly renderer: WebGLRenderer;
  private picture: WebGLRenderTarget | undefined;
  private lastFrame = 0;
  private slowFrames = 0;
  private rough = false;

  private readonly sheet = new Mesh(
    new BufferGeometry()
      .setAttribute("position", new Float32BufferAttribute([-1, 3, 0, -1, -1, 0, 3, -1, 0], 3)),
    new RawShaderMaterial({
      uniforms: { picture: { value: null } },
      vertexShader: `
        attribute vec3 position;
        varying vec2 vPlace;
        void main() {
          vPlace = position.xy * 0.5 + 0.5;
          gl_Position = vec4(position, 1.0);
        }`,
      fragmentShader: `
        precision mediump float;
        uniform sampler2D picture;
        varying vec2 vPlace;
        void main() {
          gl_FragColor = texture2D(picture, vPlace);
        }`,
      depthTest: false,
      depthWrite: false,
    }),
  );
  private readonly flat = new OrthographicCamera();

  constructor(renderer: WebGLRenderer) {
    this.renderer = renderer;
    this.sheet.frustumCulled = false;
  }

  /** Draws a frame of a moving picture; smoothly as long as the device keeps up. */
  drawFrame(scene: Scene, camera: Camera, low: boolean): void {
    const now = performance.now();
    const pause = now - this.lastFrame;
    this.lastFrame = now;
    this.slowFrames = pause > slowFrame && pause < restPause ? this.slowFrames + 1 : 0;
    if (this.slowFrames >= patience) this.gaveUp = true;
  }
}
