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
 * Compiles the shaders for all scenes before the first one loads, and keeps them. The renderer
 * deletes shaders that no material uses, which between two scenes would be all of them.
 */
export class ShaderKeeper {
  private samples: Group | undefined;
  private low = false;
  private ready = false;

  /**
   * Returns whether all shaders are compiled. Drawing before that would block the page until they
   * are.
   */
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
    // only this extension tells when shaders are ready; without it `compileAsync` logs a warning
    const tells = renderer.extensions.has("KHR_parallel_shader_compile");
    const compile = (things: Object3D) =>
      tells
        ? renderer.compileAsync(things, camera, scene)
        : renderer.compile(things, camera, scene);
    void Promise.all([
      compile(samples),
      // the stage's own objects, such as the ground, are in the scene already but still hidden
      compile(scene),
    ]).then(() => {
      if (this.samples !== samples) return;
      // otherwise the renderer queries the uniforms of every shader during the first frame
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
