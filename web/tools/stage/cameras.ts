import { type Box3, MOUSE, OrthographicCamera, PerspectiveCamera, TOUCH, Vector3 } from "three";
import { OrbitControls } from "three/examples/jsm/controls/OrbitControls.js";
import type { View2d, View3d } from "../../../core/src/documents/scene.ts";
import { clamp, type Vector3 as Triple } from "../../../core/src/protocol/math.ts";
import { type Frame, type Lens, levelFit, lookFrom, tightFit } from "./framing.ts";
import type { PlaneView2d, StageScene } from "./stageScene.ts";

export type ViewMode = "persp" | "ortho" | "2d";

export interface SavedCamera {
  pos: Vector3;
  target: Vector3;
  zoom: number;
}

export interface CameraInfo {
  mode: ViewMode;
  position: Triple;
  target: Triple;
  zoom: number;
  isOrtho: boolean;
}

export const degree = Math.PI / 180;
const widestFov = 100; // degrees; a wider view is distorted
const [near, far] = [0.05, 100]; // metres, changed for scenes of another size

/**
 * The three cameras of the stage and their controls. A camera reframes the model when the canvas
 * changes, until the learner moves it.
 */
export class StageCameras {
  readonly persp = new PerspectiveCamera(45, 1, near, far);
  readonly orthoCam = new OrthographicCamera(-1, 1, 1, -1, near, far);
  readonly cam2d = new OrthographicCamera(-1, 1, 1, -1, near, far);
  mode: ViewMode = "persp";
  /** Turning, panning and zooming of the current camera. */
  controls: OrbitControls;
  width = 1;
  height = 1;
  /** The bounds of what the camera frames, and of the whole scene. */
  bounds: Box3 | null = null;
  whole: Box3 | null = null;
  /** True while the camera is where the framing put it. */
  fitted = false;

  private readonly saved = new Map<ViewMode, SavedCamera>();
  private readonly canvas: HTMLCanvasElement;
  private readonly changed: () => void;
  private view3d: View3d | undefined;
  private view2d: View2d | PlaneView2d | undefined;
  private floorY = Number.NEGATIVE_INFINITY;
  private fitDir: Vector3 | null = null;
  private fitPortrait = false;
  private bottomInset = 0;
  private topInset = 0;
  private sideInsets = { left: 0, right: 0 };
  /** The distance from the eye to the target at the last framing. */
  private baseDistance = 8;
  /** Half the height of the orthographic view, if the framing has set it. */
  private levelHalf: number | undefined;
  private held: { rotate: boolean; pan: boolean } | null = null;

  constructor(canvas: HTMLCanvasElement, changed: () => void) {
    this.canvas = canvas;
    this.changed = changed;
    this.controls = this.makeControls();
  }

  get current(): PerspectiveCamera | OrthographicCamera {
    if (this.mode === "persp") return this.persp;
    return this.mode === "ortho" ? this.orthoCam : this.cam2d;
  }

  /** True while the learner hasn't moved the camera of this mode. */
  private get automatic(): boolean {
    return this.fitted && this.mode !== "2d" && !this.saved.has(this.mode);
  }

  /** Uses the views of a new scene: the first 3D and the first 2D one. */
  useViews(views: StageScene["views"], keepCamera: boolean): void {
    this.view3d = views.find(view => view.type === "3d");
    this.view2d = views.find(view => view.type === "2d");
    if (!keepCamera) this.saved.clear();
    // an unmoved camera isn't saved, so that it frames the model again, which may have grown
    else if (!this.automatic) this.save();
  }

  useFrame(frame: Frame | null, whole: Box3 | null, keepDirection: boolean): void {
    this.bounds = frame?.bounds ?? null;
    this.floorY = frame?.floorY ?? Number.NEGATIVE_INFINITY;
    this.whole = whole;
    if (!keepDirection) this.fitDir = null;
  }

  save(): void {
    const { position, zoom } = this.current;
    this.saved.set(this.mode, {
      pos: position.clone(),
      target: this.controls.target.clone(),
      zoom,
    });
  }

  setMode(mode: ViewMode, force = false): void {
    const next = mode === "2d" && !this.view2d ? "persp" : mode;
    if (!force) {
      if (next === this.mode) return;
      this.save();
    }
    this.mode = next;
    this.held = null;
    // must come first: the framing uses this lens, and the controls read the camera's `up` once
    this.sizePerspective();
    this.current.up.copy(this.upward());
    this.controls.dispose();
    this.controls = this.makeControls();
    this.place();
    this.resize(this.width, this.height);
  }

  private makeControls(): OrbitControls {
    const controls = new OrbitControls(this.current, this.canvas);
    // the page's styles say which touches are the camera's
    this.canvas.style.touchAction = "";
    controls.enableDamping = false;
    controls.screenSpacePanning = true;
    controls.addEventListener("change", this.changed);
    controls.addEventListener("start", () => {
      this.fitted = false;
    });
    if (this.mode === "2d") {
      controls.enableRotate = false;
      controls.touches = { ONE: TOUCH.PAN, TWO: TOUCH.DOLLY_PAN };
      controls.mouseButtons = { LEFT: MOUSE.PAN, MIDDLE: MOUSE.DOLLY, RIGHT: MOUSE.PAN };
    }
    return controls;
  }

  private upward(): Vector3 {
    if (this.mode !== "2d" || !this.view2d) return new Vector3(0, 1, 0);
    if ("normal" in this.view2d) return new Vector3(...this.view2d.up);
    return this.view2d.plane === "xz" ? new Vector3(0, 0, -1) : new Vector3(0, 1, 0);
  }

  /** Places the camera where the learner left it, or else where the scene puts it. */
  place(): void {
    const camera = this.current;
    const { target } = this.controls;
    const kept = this.saved.get(this.mode);
    if (kept) {
      camera.position.copy(kept.pos);
      target.copy(kept.target);
    } else if (this.mode === "2d" && this.view2d) {
      placeOnPlane(this.view2d, camera.position, target);
    } else {
      this.fit();
    }
    camera.zoom = kept?.zoom ?? 1;
    this.refresh();
    this.changed();
  }

  private refresh(): void {
    this.current.updateProjectionMatrix();
    this.controls.update();
  }

  reset(): void {
    this.saved.delete(this.mode);
    this.fitDir = null;
    this.place();
    this.resize(this.width, this.height);
  }

  /** The lens for framing. The orthographic view uses the perspective camera's too. */
  lens(): Lens {
    const tanVertical = Math.tan((this.persp.fov * degree) / 2);
    return {
      tanVertical,
      tanHorizontal: (tanVertical * this.width) / this.height,
      inset: Math.min(0.4, this.bottomInset / this.height),
      top: Math.min(0.2, this.topInset / this.height),
      left: Math.min(0.3, this.sideInsets.left / this.width),
      right: Math.min(0.3, this.sideInsets.right / this.width),
    };
  }

  /** Moves the camera so that the model fills the canvas. */
  fit(): void {
    const { view3d, bounds } = this;
    if (!view3d) return;
    const camera = this.mode === "ortho" ? this.orthoCam : this.persp;
    const eye = new Vector3(...view3d.position);
    const lookedAt = new Vector3(...view3d.target);
    this.fitted = true;
    if (!bounds) {
      camera.position.copy(eye);
      this.controls.target.copy(lookedAt);
      this.baseDistance = eye.distanceTo(lookedAt);
      this.levelHalf = undefined;
      return;
    }
    const portrait = this.width < this.height;
    if (!this.fitDir || this.fitPortrait !== portrait) {
      this.fitDir = lookFrom(bounds, eye.sub(lookedAt).normalize(), this.lens(), portrait);
      this.fitPortrait = portrait;
    }
    const { target, distance } = tightFit(bounds, this.fitDir, this.lens());
    if (this.mode === "ortho") {
      const level = levelFit(bounds, this.fitDir, this.lens());
      target.copy(level.target);
      this.levelHalf = level.half;
    }
    camera.position.copy(target).addScaledVector(this.fitDir, distance);
    // the nearer it is, the farther apart two surfaces must be not to flicker
    camera.near = clamp(near, distance / 400, distance / 100);
    camera.far = Math.max(far, distance * 20);
    this.controls.target.copy(target);
    this.baseDistance = distance;
  }

  private refit(): void {
    this.fit();
    this.sizeOrtho();
    this.refresh();
    this.changed();
  }

  /**
   * Widens the frame when moving bodies leave it, up to a limit, so that it doesn't follow a body
   * that flies away.
   */
  grow(movingBox: () => Box3): void {
    if (!this.bounds || !this.automatic) return;

    const moving = movingBox();
    moving.min.y = Math.max(moving.min.y, this.floorY);
    if (moving.isEmpty() || this.bounds.containsBox(moving)) return;
    const limit = (this.whole ?? this.bounds).clone();
    limit.expandByScalar(limit.min.distanceTo(limit.max) / 2);
    const part = moving.intersect(limit);
    if (part.isEmpty() || this.bounds.containsBox(part)) return;
    this.bounds = this.bounds.clone().union(part);
    this.refit();
  }

  setHeightInsets(top: number, bottom: number): void {
    if (Math.abs(top - this.topInset) < 1 && Math.abs(bottom - this.bottomInset) < 1) return;
    this.topInset = top;
    this.bottomInset = bottom;
    if (this.automatic) this.refit();
  }

  setSideInsets(left: number, right: number): void {
    const { sideInsets: now } = this;
    if (Math.abs(left - now.left) < 1 && Math.abs(right - now.right) < 1) return;
    this.sideInsets = { left, right };
    if (this.automatic) this.refit();
  }

  /** The size in CSS pixels. */
  resize(width: number, height: number): void {
    this.width = Math.max(1, Math.floor(width));
    this.height = Math.max(1, Math.floor(height));
    const aspect = this.width / this.height;
    this.sizePerspective();
    if (this.automatic) this.refit();

    this.sizeOrtho();
    const extent = this.view2d?.extent ?? 5;
    sizeOrthographic(this.cam2d, Math.max(extent / 2, (1.3 * extent) / (2 * aspect)), aspect);
    this.changed();
  }

  /**
   * Uses the height set by the framing, or else what the perspective camera shows at its distance.
   */
  private sizeOrtho(): void {
    const aspect = this.width / this.height;
    const seen = (this.baseDistance * this.tanOfView()) / Math.min(aspect, 1);
    sizeOrthographic(this.orthoCam, this.levelHalf ?? seen, aspect);
  }

  private tanOfView(): number {
    return Math.tan(((this.view3d?.fovDeg ?? 45) * degree) / 2);
  }

  /** On a portrait canvas the scene's field of view applies to the width. */
  private sizePerspective(): void {
    const aspect = this.width / this.height;
    const fov = (2 * Math.atan(this.tanOfView() / Math.min(aspect, 1))) / degree;
    this.persp.fov = Math.min(fov, widestFov);
    this.persp.aspect = aspect;
    this.persp.updateProjectionMatrix();
  }

  /** Keeps the camera still while a finger drags a part; a second finger may still pan. */
  hold(on: boolean, panAllowed = false): void {
    const { controls } = this;
    if (on) {
      if (!this.held) {
        this.held = { rotate: controls.enableRotate, pan: controls.enablePan };
        controls.enableRotate = controls.enablePan = false;
      }
      if (panAllowed) controls.enablePan = this.held.pan;
    } else if (this.held) {
      controls.enableRotate = this.held.rotate;
      controls.enablePan = this.held.pan;
      this.held = null;
    }
  }

  info(): CameraInfo {
    const { position, zoom } = this.current;
    return {
      mode: this.mode,
      position: position.toArray(),
      target: this.controls.target.toArray(),
      zoom,
      isOrtho: this.mode !== "persp",
    };
  }
}

function placeOnPlane(view: View2d | PlaneView2d, position: Vector3, target: Vector3): void {
  if ("normal" in view) {
    target.set(...view.origin);
    position.copy(target).addScaledVector(new Vector3(...view.normal), 10);
    return;
  }
  const [a, b] = view.center;
  if (view.plane === "xz") {
    target.set(a, 0, b);
    position.set(a, 10, b);
  } else if (view.plane === "zy") {
    target.set(0, b, a);
    position.set(10, b, a);
  } else {
    target.set(a, b, 0);
    position.set(a, b, 10);
  }
}

function sizeOrthographic(camera: OrthographicCamera, half: number, aspect: number): void {
  camera.left = -half * aspect;
  camera.right = half * aspect;
  camera.top = half;
  camera.bottom = -half;
  camera.updateProjectionMatrix();
}
