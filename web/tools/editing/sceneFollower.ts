import type { BodyPose } from "../../../core/src/run/session.ts";
import type { StageScene } from "../stage/stageScene.ts";
import type { View3D } from "../stage/view3d.ts";
import { AtRest } from "./atRest.ts";

export interface DesignPicture {
  scene: StageScene;
  poses?: readonly BodyPose[];
}

const rest = 120; // ms that the design rests before the 3D view follows

/**
 * Keeps the picture of a design that is being edited in the page's 3D view. It follows once the
 * learner's hand rests, and leaves the camera where it is.
 */
export class SceneFollower {
  /** Counts the pictures that were begun: only the latest one counts. */
  drawn = 0;
  /** A picture of the design stands in the 3D view. */
  stands = false;
  private stale = false;
  private readonly atRest = new AtRest(() => this.redraw(), rest);

  /** `shown` adds what isn't part of the scene, such as signals. */
  constructor(
    private readonly view: () => View3D | undefined,
    private readonly picture: () => DesignPicture,
    private readonly shown: (view: View3D) => void = () => {},
  ) {}

  /** The design has changed; a picture that nobody sees stays as it was until `seen`. */
  changed(visible = true): void {
    if (visible) this.atRest.soon();
    else this.stale = true;
  }

  /** The learner now looks at the picture, which has to be right. */
  seen(): void {
    if (this.stale) this.redraw();
  }

  private redraw(): void {
    this.draw().catch((error: unknown) => {
      console.error("the design could not be drawn in 3D:", error);
    });
  }

  /** Draws the design at once; resolves when the picture stands. */
  async draw(): Promise<void> {
    this.atRest.cancel();
    const view = this.view();
    if (!view) return;
    this.stale = false;
    const drawn = ++this.drawn;
    const { scene, poses = [] } = this.picture();
    await view.load({ scene, files: new Map() }, poses, [], { keepCamera: this.stands });
    if (drawn !== this.drawn) return;
    this.stands = true;
    this.shown(view);
  }

  /** The 3D view is about to show something else. */
  stop(): void {
    this.atRest.cancel();
    this.drawn++;
    this.stands = false;
  }
}
