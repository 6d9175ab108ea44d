import {
  DynamicDrawUsage,
  InstancedInterleavedBuffer,
  InterleavedBufferAttribute,
  type Object3D,
  Sphere,
  Vector3,
} from "three";
import { LineMaterial } from "three/examples/jsm/lines/LineMaterial.js";
import { LineSegments2 } from "three/examples/jsm/lines/LineSegments2.js";
import { LineSegmentsGeometry } from "three/examples/jsm/lines/LineSegmentsGeometry.js";
import { displayColour, type Rgb } from "./materials.ts";

const most = 4000; // points; a full trace keeps its beginning
const shortestStep = 0.002; // metres
const width = 3; // px

/** The path that a moving point has drawn since the run began. */
export class PenTrace {
  readonly id: string;
  readonly line: LineSegments2;
  count = 0;
  private readonly holder: Object3D;
  /** Each segment begins at its point and ends at the next one, in the same buffer. */
  private readonly points = new InstancedInterleavedBuffer(new Float32Array((most + 1) * 3), 3, 1);

  constructor(id: string, holder: Object3D, colour: Rgb) {
    this.id = id;
    this.holder = holder;
    this.points.setUsage(DynamicDrawUsage);
    const geometry = new LineSegmentsGeometry();
    geometry.setAttribute("instanceStart", new InterleavedBufferAttribute(this.points, 3, 0));
    geometry.setAttribute("instanceEnd", new InterleavedBufferAttribute(this.points, 3, 3));
    // three.js needs it for sorting; the pen's place in the order doesn't matter
    geometry.boundingSphere = new Sphere();
    const material = new LineMaterial({ color: displayColour(colour), linewidth: width });
    this.line = new LineSegments2(geometry, material);
    this.line.name = `${id}__path`;
    // its bounds change with every point
    this.line.frustumCulled = false;
    this.show();
  }

  /** Extends the path to the point's current place. Returns false when it has hardly moved. */
  trace(): boolean {
    if (this.count === most) return false;
    const { points, count } = this;
    const place = this.holder.getWorldPosition(new Vector3());
    const last = new Vector3().fromArray(points.array, 3 * Math.max(0, count - 1));
    if (count > 0 && place.distanceTo(last) < shortestStep) return false;
    place.toArray(points.array, 3 * count);
    points.addUpdateRange(count * 3, 3);
    points.needsUpdate = true;
    this.count++;
    this.show();
    return true;
  }

  clear(): void {
    this.count = 0;
    this.show();
  }

  private show(): void {
    this.line.geometry.instanceCount = Math.max(0, this.count - 1);
    this.line.visible = this.count > 1;
  }
}
