import {
  BufferAttribute,
  BufferGeometry,
  DynamicDrawUsage,
  Line,
  LineBasicMaterial,
  type Object3D,
  Vector3,
} from "three";
import { displayColour, type Rgb } from "./materials.ts";

const most = 4000; // points; a full trace keeps its beginning
const shortestStep = 0.002; // metres

/** The path that a moving point has drawn since the run began. */
export class PenTrace {
  readonly id: string;
  readonly line: Line<BufferGeometry, LineBasicMaterial>;
  count = 0;
  private readonly holder: Object3D;
  private readonly points = new BufferAttribute(new Float32Array(most * 3), 3);

  constructor(id: string, holder: Object3D, colour: Rgb) {
    this.id = id;
    this.holder = holder;
    this.points.setUsage(DynamicDrawUsage);
    const geometry = new BufferGeometry().setAttribute("position", this.points);
    geometry.setDrawRange(0, 0);
    this.line = new Line(geometry, new LineBasicMaterial({ color: displayColour(colour) }));
    this.line.name = `${id}__path`;
    // its bounds change with every point
    this.line.frustumCulled = false;
  }

  /** Draws on to where the point is now; false when it has hardly moved. */
  trace(): boolean {
    if (this.count === most) return false;
    const { points, count } = this;
    const place = this.holder.getWorldPosition(new Vector3());
    const last = new Vector3().fromBufferAttribute(points, Math.max(0, count - 1));
    if (count > 0 && place.distanceTo(last) < shortestStep) return false;
    points.setXYZ(count, place.x, place.y, place.z);
    points.addUpdateRange(count * 3, 3);
    points.needsUpdate = true;
    this.count++;
    this.line.geometry.setDrawRange(0, this.count);
    return true;
  }

  clear(): void {
    this.count = 0;
    this.line.geometry.setDrawRange(0, 0);
  }
}
