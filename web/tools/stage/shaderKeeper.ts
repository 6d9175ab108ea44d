import {
  BoxGeometry,
  BufferGeometry,
  type Camera,
  Group,
  Line,
  LineBasicMaterial,
  Mesh,
  type Scene,
  type WebGLRenderer,
} from "three";
import { chipContent, sceneMaterial } from "./materials.ts";

/**
 * Has the shaders of every scene compiled before the first scene is there, and keeps them: the
 * renderer throws away what no material uses, which would be all of them between two scenes.
 */
export class ShaderKeeper {
  private samples: Group | undefined;
  private low = false;

  keep(renderer: WebGLRenderer, scene: Scene, camera: Camera, low: boolean): void {
    if (this.samples && this.low === low) return;
    this.dispose();
    this.low = low;
    this.samples = new Group();
    for (const opacity of [1, 0.5]) {
      const material = sceneMaterial({ id: "sample", baseColor: [1, 1, 1, opacity] }, low);
      this.samples.add(new Mesh(new BoxGeometry(), material));
    }
    this.samples.add(new Line(new BufferGeometry().setFromPoints([]), new LineBasicMaterial()));
    renderer.compile(this.samples, camera, scene);
    // what the stage itself holds, as the ground, is there already but hidden so far
    renderer.compile(scene, camera);
  }

  dispose(): void {
    if (this.samples) for (const thing of chipContent(this.samples)) thing.dispose();
    this.samples = undefined;
  }
}
