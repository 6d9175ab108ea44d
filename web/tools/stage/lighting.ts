import {
  type Box3,
  BufferAttribute,
  type BufferGeometry,
  Color,
  DirectionalLight,
  Group,
  HemisphereLight,
  Mesh,
  RingGeometry,
  ShaderMaterial,
  Vector3,
  type WebGLRenderer,
} from "three";

export const backdrop = new Color(0xe9eef4);
const groundColour = new Color(0xd3dce5);
const towardSun = new Vector3(4, 7, 5);

/**
 * The lights of the stage and the plain ground under a model. The ground is drawn behind
 * everything, so a body that falls below it stays visible.
 */
export class StageLights {
  readonly hemi = new HemisphereLight(0xffffff, 0xb0bcc8, 1.1);
  readonly sun = new DirectionalLight(0xffffff, 2.2);
  readonly ground = new Group();

  constructor() {
    const { position, shadow } = this.sun;
    position.copy(towardSun);
    shadow.mapSize.set(1024, 1024);
    shadow.radius = 4;
    shadow.intensity = 0.4;
    this.spanShadow(6, 30);

    const disc = fadeOut(new RingGeometry(0, 1, 48, 6).rotateX(-Math.PI / 2));
    const floor = new Mesh(disc, groundMaterial());
    // drawn after the solid things, so that hidden pixels are skipped
    floor.renderOrder = 1;
    this.ground.add(floor);
    this.ground.visible = false;
  }

  private spanShadow(half: number, far: number): void {
    const { camera } = this.sun.shadow;
    camera.left = camera.bottom = -half;
    camera.right = camera.top = half;
    camera.far = far;
    camera.updateProjectionMatrix();
  }

  applyLevel(renderer: WebGLRenderer, low: boolean): void {
    renderer.shadowMap.enabled = !low;
    this.sun.castShadow = !low;
    this.sun.intensity = low ? 1.6 : 2.2;
  }

  /** Fits the shadow map to the framed model, so that small models have detailed shadows too. */
  coverWithShadow(framed: Box3): void {
    const centre = framed.getCenter(new Vector3());
    const half = Math.max(0.01, framed.min.distanceTo(framed.max) * 0.75);
    this.sun.position
      .copy(towardSun)
      .setLength(half * 3)
      .add(centre);
    this.sun.target.position.copy(centre);
    this.sun.target.updateMatrixWorld();
    this.sun.shadow.normalBias = half / 250;
    this.spanShadow(half, half * 6);
  }

  /** Places the ground under the model, or hides it. */
  layGround(model: Box3 | null): void {
    this.ground.visible = model !== null;
    if (!model) return;
    const { min, max } = model;
    model.getCenter(this.ground.position).setY(min.y);
    const radius = Math.hypot(max.x - min.x, max.z - min.z) + (max.y - min.y) / 2;
    this.ground.scale.set(radius, 1, radius);
  }

  dispose(): void {
    this.ground.traverse(object => {
      if (object instanceof Mesh) {
        object.geometry.dispose();
        object.material.dispose();
      }
    });
    this.sun.dispose();
  }
}

/** Draws the ground at the far end of the depth range. */
const farAway = "gl_Position.z = 0.99999 * gl_Position.w;";

/** Colours a disc, in display values, so that its rim fades into the backdrop. */
function fadeOut(disc: BufferGeometry): BufferGeometry {
  const places = disc.getAttribute("position");
  const colours = new Float32Array(places.count * 3);
  const [middle, rim] = [groundColour.clone(), backdrop.clone()].map(c => c.convertLinearToSRGB());
  for (let i = 0; i < places.count; i++) {
    const outward = Math.hypot(places.getX(i), places.getZ(i));
    const share = outward ** 2 * (3 - 2 * outward);
    new Color().lerpColors(middle!, rim!, share).toArray(colours, i * 3);
  }
  return disc.setAttribute("color", new BufferAttribute(colours, 3));
}

const groundMaterial = () =>
  new ShaderMaterial({
    vertexColors: true,
    depthWrite: false,
    vertexShader: `
      varying vec3 vColour;
      void main() {
        vColour = color;
        gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
        ${farAway}
      }`,
    fragmentShader: `
      varying vec3 vColour;
      void main() {
        gl_FragColor = vec4(vColour, 1.0);
      }`,
  });
