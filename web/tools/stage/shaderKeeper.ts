import {
  BoxGeometry,
  BufferGeometry,
  type Camera,
  Group,
  Line,
  LineBasicMaterial,
  Mesh,
  type Object3D,
  type Scene,
  type WebGLRenderer,
} from "three";
import { LineMaterial } from "three/examples/jsm/lines/LineMaterial.js";
import { LineSegments2 } from "three/examples/jsm/lines/LineSegments2.js";
import { LineSegmentsGeometry } from "three/examples/jsm/lines/LineSegmentsGeometry.js";
import { chipContent, sceneMaterial } from "./materials.ts";

/**
 * Has the shaders of every scene compiled before the first scene is there, and keeps them: the
 * renderer throws away what no material uses, which would be all of them between two scenes.
 */
export class ShaderKeeper {
  private samples: Group | undefined;
  private low = false;
  private ready = false;

  /** Tells whether all is compiled. To draw earlier would hold up the page until it is. */
  keep(renderer: WebGLRenderer, scene: Scene, camera: Camera, low: boolean): boolean {
    if (this.samples && this.low === low) return this.ready;
    this.dispose();
    this.low = low;
    this.ready = false;
    const samples = new Group();
    this.samples = samples;
    for (const opacity of [1, 0.5]) {
      const material = sceneMaterial({ id: "sample", baseColor: [1, 1, 1, opacity] }, low);
      samples.add(new Mesh(new BoxGeometry(), material));
    }
    samples.add(new Line(new BufferGeometry().setFromPoints([]), new LineBasicMaterial()));
    samples.add(new LineSegments2(new LineSegmentsGeometry(), new LineMaterial()));
    // without this extension nobody can tell when they are done, and asking for it leaves a warning
    const tells = renderer.extensions.has("KHR_parallel_shader_compile");
    const compile = (things: Object3D) =>
      tells
        ? renderer.compileAsync(things, camera, scene)
        : renderer.compile(things, camera, scene);
    void Promise.all([
      compile(samples),
      // what the stage itself holds, as the ground, is there already but hidden so far
      compile(scene),
    ]).then(() => {
      if (this.samples !== samples) return;
      // the renderer would ask the graphics chip about each of them in the first picture
      for (const program of renderer.info.programs ?? []) program.getUniforms();
      this.ready = true;
    });
    return false;
  }

  dispose(): void {
    if (this.samples) for (const thing of chipContent(this.samples)) thing.dispose();
    this.samples = undefined;
  }
}
