import {
  BoxGeometry,
  type BufferGeometry,
  CapsuleGeometry,
  CylinderGeometry,
  PlaneGeometry,
  SphereGeometry,
} from "three";
import type { VisualShape } from "../../../core/src/documents/scene.ts";

/** The geometry of a primitive, centred on its origin. Its length is along y. */
export function primitive(shape: VisualShape): BufferGeometry {
  switch (shape.type) {
    case "box":
      return new BoxGeometry(...shape.size);
    case "sphere":
      return new SphereGeometry(shape.radius, 32, 16);
    case "cylinder":
      return new CylinderGeometry(shape.radius, shape.radius, shape.height, 32);
    case "capsule": {
      const middle = Math.max(shape.height - 2 * shape.radius, 0);
      return new CapsuleGeometry(shape.radius, middle, 8, 24);
    }
    case "plane":
      return new PlaneGeometry(...shape.size).rotateX(-Math.PI / 2);
    default:
      throw new Error(`unsupported visual shape ${(shape as { type: string }).type}`);
  }
}
