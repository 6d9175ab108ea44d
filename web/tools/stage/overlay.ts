import {
  type BufferGeometry,
  Group,
  Mesh,
  MeshBasicMaterial,
  type OrthographicCamera,
  type PerspectiveCamera,
  SphereGeometry,
  TorusGeometry,
  Vector3,
} from "three";
import { Line2 } from "three/examples/jsm/lines/Line2.js";
import { LineGeometry } from "three/examples/jsm/lines/LineGeometry.js";
import { LineMaterial } from "three/examples/jsm/lines/LineMaterial.js";
import type { Vector3 as Triple } from "../../../core/src/protocol/math.ts";
import { degree } from "./cameras.ts";

/** An editor's drawing over the scene, always in front of it. */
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
  /** The radius as a share of the usual one; 1 when absent. */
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

/** In pixels. Smaller on a small canvas, where markers would hide the parts that they mark. */
const markerRadius = (canvasHeight: number) => Math.min(9, Math.max(6, canvasHeight / 45));
const lineWidth = 3; // px
const ball = new SphereGeometry(1, 16, 10);
const ring = new TorusGeometry(1, 0.22, 8, 24);
// transparent things are drawn last, so these also cover the scene's glass and water
const inFront = { depthTest: false, depthWrite: false, transparent: true };

/** A white rim that makes a marker visible on a thing of the same colour. */
const rim = new MeshBasicMaterial({ color: 0xffffff, ...inFront });

type Marker = Mesh<BufferGeometry, MeshBasicMaterial>;

export class StageOverlay {
  readonly group = new Group();
  /** The overlay last shown; kept when the drawing is cleared. */
  record: ViewOverlay = { markers: [], lines: [] };
  readonly markers = new Map<string, Marker>();
  private readonly lines = new Map<OverlayLine, Line2>();

  /**
   * Updates existing markers instead of creating new ones, because this is called on every step of
   * a drag.
   */
  show(record: ViewOverlay, bodies: ReadonlyMap<string, Group>): void {
    this.record = record;
    const kept = new Set(record.markers.map(({ id }) => id));
    for (const [id, mesh] of this.markers) if (!kept.has(id)) this.removeMarker(id, mesh);
    for (const marker of record.markers) {
      const body = bodies.get(marker.body);
      if (body) this.placeMarker(marker, body);
    }
    this.showLines(record.lines.filter(({ points }) => points.length >= 2));
  }

  /** Keeps a drawn line while its `points` array, colour and style are the same. */
  private showLines(lines: readonly OverlayLine[]): void {
    const same = (a: OverlayLine, b: OverlayLine) =>
      a.points === b.points && a.color === b.color && a.dashed === b.dashed;
    for (const [shown, drawn] of this.lines) {
      if (!lines.some(line => same(line, shown))) this.removeLine(shown, drawn);
    }
    for (const line of lines) {
      if ([...this.lines.keys()].some(shown => same(line, shown))) continue;
      const drawn = drawLine(line);
      this.lines.set(line, drawn);
      this.group.add(drawn);
    }
  }

  private removeLine(line: OverlayLine, drawn: Line2): void {
    drawn.removeFromParent();
    drawn.geometry.dispose();
    drawn.material.dispose();
    this.lines.delete(line);
  }

  private placeMarker({ id, local, color, size, ring: asRing }: OverlayMarker, body: Group): void {
    const mesh = this.markers.get(id) ?? this.makeMarker(id);
    mesh.geometry = asRing ? ring : ball;
    mesh.material.color.set(color);
    mesh.position.set(...local);
    mesh.userData.size = size ?? 1;
    for (const edge of mesh.children) edge.visible = !asRing;
    if (mesh.parent !== body) body.add(mesh);
  }

  private makeMarker(id: string): Marker {
    const mesh: Marker = new Mesh(ball, new MeshBasicMaterial({ opacity: 0.95, ...inFront }));
    mesh.renderOrder = 20;
    mesh.name = `marker:${id}`;
    mesh.userData = { marker: id, overlay: true };
    const edge = new Mesh(ball, rim);
    edge.renderOrder = 19;
    edge.scale.setScalar(1.3);
    edge.userData.overlay = true;
    mesh.add(edge);
    this.markers.set(id, mesh);
    return mesh;
  }

  private removeMarker(id: string, mesh: Marker): void {
    mesh.removeFromParent();
    mesh.material.dispose();
    this.markers.delete(id);
  }

  /** Removes all markers and lines and frees their GPU memory. */
  clear(): void {
    for (const [id, mesh] of this.markers) this.removeMarker(id, mesh);
    for (const shared of [ball, ring, rim]) shared.dispose();
    for (const [line, drawn] of this.lines) this.removeLine(line, drawn);
  }

  /** Gives every marker the same size on the screen, whatever its distance. */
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
      mesh.scale.setScalar(markerRadius(canvasHeight) * mesh.userData.size * pixel);
    }
  }

  dispose(): void {
    this.clear();
  }
}

function drawLine({ id, points, color, dashed = false }: OverlayLine): Line2 {
  const geometry = new LineGeometry().setPositions(points.flat());
  const dashes = dashed ? { dashed, dashSize: 0.02, gapSize: 0.015 } : {};
  const material = new LineMaterial({ color, linewidth: lineWidth, ...dashes, ...inFront });
  const line = new Line2(geometry, material);
  if (dashed) line.computeLineDistances();
  line.renderOrder = 15;
  line.name = `line:${id}`;
  line.userData.overlay = true;
  return line;
}
