import { ConeGeometry, Group, Mesh, MeshBasicMaterial, SphereGeometry, Vector3 } from "three";
import type { Vector3 as Triple } from "../../../core/src/protocol/math.ts";

/** A piece of wire or part that carries current, pointing the way the current flows. */
export interface FlowSegment {
  id: string;
  from: Triple;
  to: Triple;
  /** Amperes, above 0. */
  current: number;
}

interface FlowItem {
  from: Vector3;
  /** From end to end. */
  span: Vector3;
  length: number;
  /** The position of the dots in their cycle, 0 to 1. */
  phase: number;
  /** Scene units per second; 0 for a still arrow. */
  speed: number;
  dots: Mesh[];
}

const dotSpacing = 0.25;
const dotGeometry = new SphereGeometry(0.035, 8, 6);
const arrowGeometry = new ConeGeometry(0.06, 0.16, 10).rotateZ(-Math.PI / 2);
/** Drawn over everything: a current runs on inside the parts, which would hide it. */
const yellow = new MeshBasicMaterial({ color: 0xffd400, depthTest: false, transparent: true });
const alongX = new Vector3(1, 0, 0);

/** Grows with the logarithm of the current, so that microamperes and amperes are both visible. */
function flowSpeed(current: number): number {
  return Math.min(1.2, 0.12 * Math.max(1, Math.log10(current / 1e-6)));
}

export const flowDots = (length: number) =>
  Math.max(1, Math.min(6, Math.floor(length / dotSpacing + 0.5)));

/** The currents of a circuit as dots that travel along its wires, or as arrows that stand still. */
export class StageFlows {
  readonly group = new Group();
  segments: readonly FlowSegment[] = [];
  private items: FlowItem[] = [];

  get count(): number {
    return this.items.length;
  }

  get moving(): boolean {
    return this.items.some(item => item.speed > 0);
  }

  show(segments: readonly FlowSegment[], still: boolean): void {
    this.segments = segments;
    this.group.clear();
    this.items = [];
    for (const segment of segments) {
      const from = new Vector3(...segment.from);
      const span = new Vector3(...segment.to).sub(from);
      const length = span.length();
      if (length < 1e-6) continue;
      const speed = still ? 0 : flowSpeed(segment.current);
      const dots = Array.from(
        { length: still ? 1 : flowDots(length) },
        () => new Mesh(still ? arrowGeometry : dotGeometry, yellow),
      );
      for (const dot of dots) dot.userData.flow = segment.id;
      if (still) {
        dots[0]!.position.copy(from).addScaledVector(span, 0.5);
        dots[0]!.quaternion.setFromUnitVectors(alongX, span.clone().normalize());
      }
      this.group.add(...dots);
      this.items.push({ from, span, length, phase: 0, speed, dots });
    }
    this.placeDots();
  }

  /** Advances the dots, but by no more than 0.1 s, so that they don't jump after a pause. */
  advance(seconds: number): boolean {
    if (!this.moving || !(seconds > 0)) return false;
    for (const item of this.items) {
      item.phase = (item.phase + (item.speed * Math.min(seconds, 0.1)) / item.length) % 1;
    }
    this.placeDots();
    return true;
  }

  placeDots(): void {
    for (const { from, span, phase, speed, dots } of this.items) {
      if (speed === 0) continue;
      dots.forEach((dot, i) => {
        dot.position.copy(from).addScaledVector(span, (phase + i / dots.length) % 1);
      });
    }
  }

  dispose(): void {
    this.show([], true);
    dotGeometry.dispose();
    arrowGeometry.dispose();
    yellow.dispose();
  }
}
