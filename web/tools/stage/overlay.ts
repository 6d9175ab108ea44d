import {
  BufferGeometry,
  Group,
  Line,
  LineBasicMaterial,
  LineDashedMaterial,
  Mesh,
  MeshBasicMaterial,
  type OrthographicCamera,
  type PerspectiveCamera,
  SphereGeometry,
  TorusGeometry,
  Vector3,
} from "three";
import type { Vector3 as Triple } from "../../../core/src/protocol/math.ts";
import { degree } from "./cameras.ts";

/** What an editor draws over the scene, always in front of it. */
export interface ViewOverlay {
  markers: OverlayMarker[];
  lines: OverlayLine[];
}

export interface OverlayMarker {
  id: string;
  /** The marker moves with this body. */
  body: string;
  /** Its centre in the body's frame. */
  local: Triple;
  /** 0xRRGGBB */
  color: number;
  /** The radius in units of 9 px; 1 when absent. */
  size?: number;
  /** A ring instead of a ball. */
  ring?: boolean;
}

export interface OverlayLine {
  id: string;
  /** World coordinates: a line doesn't follow a body. */
  points: Triple[];
  /** 0xRRGGBB */
  color: number;
  dashed?: boolean;
}

const markerRadius = 9; // px
const ball = new SphereGeometry(1, 16, 10);
const ring = new TorusGeometry(1, 0.22, 8, 24);
// transparent things are drawn last, so these also cover the scene's glass and water
const inFront = { depthTest: false, depthWrite: false, transparent: true };

export class StageOverlay {
  readonly group = new Group();
  /** The record last shown, kept when the drawing is cleared. */
  record: ViewOverlay = { markers: [], lines: [] };
  readonly markers = new Map<string, Mesh<BufferGeometry, MeshBasicMaterial>>();

  show(record: ViewOverlay, bodies: ReadonlyMap<string, Group>): void {
    this.record = record;
    this.clear();
    for (const marker of record.markers) {
      const body = bodies.get(marker.body);
      if (body) this.addMarker(marker, body);
    }
    for (const line of record.lines) {
      if (line.points.length >= 2) this.group.add(drawLine(line));
    }
  }

  private addMarker({ id, local, color, size, ring: asRing }: OverlayMarker, body: Group): void {
    const material = new MeshBasicMaterial({ color, opacity: 0.95, ...inFront });
    const mesh = new Mesh<BufferGeometry, MeshBasicMaterial>(asRing ? ring : ball, material);
    mesh.renderOrder = 20;
    mesh.position.set(...local);
    mesh.name = `marker:${id}`;
    mesh.userData = { marker: id, size: size ?? 1, overlay: true };
    body.add(mesh);
    this.markers.set(id, mesh);
  }

  clear(): void {
    for (const mesh of this.markers.values()) {
      mesh.removeFromParent();
      mesh.material.dispose();
    }
    this.markers.clear();
    for (const line of this.group.children as Line<BufferGeometry, LineBasicMaterial>[]) {
      line.geometry.dispose();
      line.material.dispose();
    }
    this.group.clear();
  }

  /** Keeps every marker as large on the screen, however near it is. */
  sizeMarkers(camera: PerspectiveCamera | OrthographicCamera, canvasHeight: number): void {
    const place = new Vector3();
    const scale = new Vector3();
    for (const mesh of this.markers.values()) {
      mesh.getWorldPosition(place);
      const viewHeight =
        "isPerspectiveCamera" in camera
          ? 2 * Math.tan((camera.fov * degree) / 2) * place.distanceTo(camera.position)
          : (camera.top - camera.bottom) / camera.zoom;
      const parentScale = mesh.parent?.getWorldScale(scale).x || 1;
      const pixel = viewHeight / canvasHeight / parentScale;
      mesh.scale.setScalar(markerRadius * mesh.userData.size * pixel);
    }
  }

  dispose(): void {
    this.clear();
    ball.dispose();
    ring.dispose();
  }
}

function drawLine({ id, points, color, dashed }: OverlayLine): Line {
  const geometry = new BufferGeometry().setFromPoints(points.map(point => new Vector3(...point)));
  const material = dashed
    ? new LineDashedMaterial({ color, dashSize: 0.02, gapSize: 0.015, ...inFront })
    : new LineBasicMaterial({ color, ...inFront });
  const line = new Line(geometry, material);
  if (dashed) line.computeLineDistances();
  line.renderOrder = 15;
  line.name = `line:${id}`;
  line.userData.overlay = true;
  return line;
}
