import { type ByList, fromEachThing } from "../designLists.ts";
import { roundReading } from "../readings.ts";
import {
  type OpticsDesign,
  type OpticsElementList,
  type OpticsLens,
  type OpticsSegment,
  type OpticsSource,
  opticsLimits,
} from "./document.ts";
import {
  along,
  degreesPerRadian,
  directionOf,
  dot,
  mediumCorners,
  outline,
  type Point,
  pointInPolygon,
  segmentEnds,
} from "./geometry.ts";
import { rayCount } from "./validate.ts";

/** A ray's path over the bench and what ended it; "limit" when it met too many surfaces. */
export interface TracedRay {
  source: string;
  points: Point[];
  end: "lost" | "block" | "screen" | "limit";
  /** The block or screen that ended it. */
  target?: string;
}

/** Where the first ray met an element: the place, the normal towards the ray and both angles. */
export interface OpticsMark {
  x: number;
  y: number;
  nx: number;
  ny: number;
  /** Degrees from the normal. */
  incidence: number;
  /** The angle of reflection or refraction, or by how much a lens turned the ray. */
  outgoing: number;
}

export interface ScreenHit {
  /** Centimetres from the screen's centre towards its second end. */
  position: number;
  /** Degrees from the normal. */
  incidence: number;
}

/** The result of tracing all rays of a bench. */
export interface BenchTrace {
  rays: TracedRay[];
  /** By element, in the order in which rays met them. */
  marks: Map<string, OpticsMark>;
  /** How often rays met each mirror, lens and medium. */
  events: Map<string, number>;
  totalReflections: Map<string, number>;
  /** By screen, in the order of the design. */
  hits: Map<string, ScreenHit[]>;
}

/** A straight piece of something that a ray can meet. */
type Surface = { ends: readonly [Point, Point] } & (
  | { kind: "mirror" | "block" | "screen"; element: OpticsSegment }
  | { kind: "lens"; element: OpticsLens }
  | { kind: "medium"; element: { id: string } }
  | { kind: "border" }
);

/** Where a ray is. */
interface Standing {
  at: Point;
  heading: Point;
  /** The place before this one; undefined at the source. */
  came: Point | undefined;
  last: Surface | undefined;
  /** The surfaces at this place that the ray has gone through. */
  passed: Set<Surface>;
}

interface Medium {
  id: string;
  corners: Point[];
  n: number;
}

const nearest = 1e-9; // cm; a ray stands on surfaces that are closer
const nearestAgain = 1e-6; // cm; the same for the surface just left, whose distance is rounded
const tie = 1e-12; // cm; of two surfaces this close together the ray meets the one listed first
const beyond = 1e-7; // cm past an edge, the place where the material behind it is looked up
const parallel = 1e-12;

/** Traces every ray of a validated bench. */
export function traceBench(design: OpticsDesign): BenchTrace {
  const { bench, materials = [], media = [], screens = [] } = design;
  const indices = new Map(materials.map(({ id, n }) => [id, n]));
  const regions = media.map(medium => ({
    id: medium.id,
    corners: mediumCorners(medium),
    n: indices.get(medium.material)!,
  }));
  const met = [...fromEachThing(design, surfaces).flat(), ...borders(bench)];
  const tracer = new Tracer(met, regions, bench.n ?? 1);
  for (const { id } of screens) tracer.hits.set(id, []);
  for (const source of design.sources) {
    for (const [start, heading] of starts(source)) tracer.trace(source.id, start, heading);
  }
  return tracer;
}

class Tracer implements BenchTrace {
  readonly rays: TracedRay[] = [];
  readonly marks = new Map<string, OpticsMark>();
  readonly events = new Map<string, number>();
  readonly totalReflections = new Map<string, number>();
  readonly hits = new Map<string, ScreenHit[]>();

  private readonly surfaces: readonly Surface[];
  /** For each surface its first end and the vector from there to the second. */
  private readonly pieces: Float64Array;
  private readonly media: readonly Medium[];
  private readonly benchIndex: number;

  constructor(surfaces: readonly Surface[], media: readonly Medium[], benchIndex: number) {
    this.surfaces = surfaces;
    this.pieces = Float64Array.from(
      surfaces.flatMap(({ ends: [[ax, ay], [bx, by]] }) => [ax, ay, bx - ax, by - ay]),
    );
    this.media = media;
    this.benchIndex = benchIndex;
  }

  trace(source: string, start: Point, direction: Point): void {
    const ray: TracedRay = { source, points: [rounded(start)], end: "limit" };
    this.rays.push(ray);
    let at = start;
    let heading = direction;
    let index = this.indexAt(start);
    let came: Point | undefined;
    let last: Surface | undefined;
    const passed = new Set<Surface>();
    for (let event = 0; event < opticsLimits.events; event++) {
      const found = this.nextSurface({ at, heading, came, last, passed });
      if (!found) {
        ray.end = "lost";
        return;
      }
      const { surface, distance } = found;
      if (distance > 0) {
        came = at;
        at = along(at, heading, distance);
        ray.points.push(rounded(at));
        passed.clear();
      }
      last = surface;

      const normal = normalTowards(surface, heading);
      const cosine = -dot(heading, normal);
      const incidence = degreesBetween(heading, opposite(normal));
      switch (surface.kind) {
        case "border":
          ray.end = "lost";
          return;
        case "block":
          ray.end = "block";
          ray.target = surface.element.id;
          return;
        case "screen": {
          const { id, x, y, angle } = surface.element;
          const position = dot([at[0] - x, at[1] - y], directionOf(angle));
          this.hits.get(id)!.push({ position, incidence });
          this.mark(id, at, normal, incidence, incidence);
          ray.end = "screen";
          ray.target = id;
          return;
        }
        case "mirror":
          heading = reflected(heading, normal, cosine);
          this.note(surface.element.id, at, normal, incidence, incidence);
          break;
        case "lens": {
          const turned = throughLens(surface.element, at, heading);
          this.note(surface.element.id, at, normal, incidence, degreesBetween(heading, turned));
          heading = turned;
          passed.add(surface);
          break;
        }
        case "medium": {
          const { id } = surface.element;
          const nextIndex = this.indexAt(along(at, heading, beyond));
          if (distance === 0 && nextIndex === index) {
            // the other side of an edge or a corner that the ray has just gone through
            passed.add(surface);
            break;
          }
          const ratio = index / nextIndex;
          const squaredCosine = 1 - ratio * ratio * (1 - cosine * cosine);
          if (squaredCosine < 0) {
            heading = reflected(heading, normal, cosine);
            count(this.totalReflections, id);
            this.note(id, at, normal, incidence, incidence);
            break;
          }
          const refractedCosine = Math.sqrt(squaredCosine);
          const [dx, dy] = heading;
          const bend = ratio * cosine - refractedCosine;
          heading = unit([ratio * dx + bend * normal[0], ratio * dy + bend * normal[1]]);
          this.note(id, at, normal, incidence, degreesBetween(heading, opposite(normal)));
          index = nextIndex;
          passed.add(surface);
        }
      }
    }
  }

  /** The refractive index at a place. */
  private indexAt(place: Point): number {
    return this.media.find(({ corners }) => pointInPolygon(place, corners))?.n ?? this.benchIndex;
  }

  private nextSurface({ at: [px, py], heading: [dx, dy], came, last, passed }: Standing) {
    const { surfaces, pieces } = this;
    let distance = Number.POSITIVE_INFINITY;
    let met: Surface | undefined;
    for (let i = 0, at = 0; i < surfaces.length; i++, at += 4) {
      const ex = pieces[at + 2]!;
      const ey = pieces[at + 3]!;
      const determinant = dx * ey - dy * ex;
      if (Math.abs(determinant) < parallel) continue;
      const wx = pieces[at]! - px;
      const wy = pieces[at + 1]! - py;
      let reach = (wx * ey - wy * ex) / determinant;
      if (Math.abs(reach) <= (surfaces[i] === last ? nearestAgain : nearest)) {
        // in a corner the ray stands on several surfaces, and meets those between where it came
        // from and where it is heading
        if (!came || passed.has(surfaces[i]!)) continue;
        const side = (came[0] - px) * ey - (came[1] - py) * ex;
        if (side * determinant >= 0) continue;
        reach = 0;
      }
      if (reach < 0 || reach >= distance - tie) continue;
      // how far along the surface the ray meets it; the tolerance keeps rays from slipping between
      // two surfaces
      const share = (wx * dy - wy * dx) / determinant;
      if (share < -1e-12 || share > 1 + 1e-12) continue;
      distance = reach;
      met = surfaces[i];
    }
    return met && { surface: met, distance };
  }

  private note(id: string, at: Point, normal: Point, incidence: number, outgoing: number): void {
    count(this.events, id);
    this.mark(id, at, normal, incidence, outgoing);
  }

  private mark(id: string, at: Point, normal: Point, incidence: number, outgoing: number): void {
    if (this.marks.has(id)) return;
    const [[x, y], [nx, ny]] = [rounded(at), rounded(normal)];
    this.marks.set(id, {
      x,
      y,
      nx,
      ny,
      incidence: roundReading(incidence),
      outgoing: roundReading(outgoing),
    });
  }
}

/** What a ray can meet of each thing. When it meets two surfaces at once, the earlier one counts. */
const surfaces: ByList<OpticsDesign, Surface[], OpticsElementList> = {
  mirrors: element => [{ kind: "mirror", element, ends: segmentEnds(element) }],
  lenses: element => [{ kind: "lens", element, ends: segmentEnds(element) }],
  blocks: element => {
    const [a, b] = segmentEnds(element);
    const { id, x, y, angle, gap } = element;
    if (gap === undefined) return [{ kind: "block", element, ends: [a, b] }];
    const [c, d] = segmentEnds({ id, x, y, angle, length: gap });
    return [
      { kind: "block", element, ends: [a, c] },
      { kind: "block", element, ends: [d, b] },
    ];
  },
  screens: element => [{ kind: "screen", element, ends: segmentEnds(element) }],
  media: element =>
    outline(mediumCorners(element)).map(ends => ({ kind: "medium", element, ends })),
  // light passes the other sources
  sources: () => [],
};

function borders({ width, height }: OpticsDesign["bench"]): Surface[] {
  const corners: Point[] = [
    [0, 0],
    [width, 0],
    [width, height],
    [0, height],
  ];
  return outline(corners).map(ends => ({ kind: "border", ends }));
}

/** Where a source's rays begin and in which direction. */
function starts(source: OpticsSource): [start: Point, heading: Point][] {
  const { type, x, y, angle, width = 0, spread = 0 } = source;
  const rays = rayCount(source);
  const [dx, dy] = directionOf(angle);
  return Array.from({ length: rays }, (_, k) => {
    // from one side of the source to the other
    const share = rays === 1 ? 0 : k / (rays - 1) - 0.5;
    return type === "point"
      ? [[x, y], directionOf(angle + spread * share)]
      : [along([x, y], [-dy, dx], width * share), [dx, dy]];
  });
}

/** The surface's unit normal on the side from which the ray arrives. */
function normalTowards({ ends: [a, b] }: Surface, heading: Point): Point {
  const [nx, ny] = unit([a[1] - b[1], b[0] - a[0]]);
  return dot([nx, ny], heading) > 0 ? opposite([nx, ny]) : [nx, ny];
}

function reflected(heading: Point, normal: Point, cosine: number): Point {
  return along(heading, normal, 2 * cosine);
}

/**
 * A paraxial lens reduces the ray's slope to the axis in proportion to the height at which the ray
 * meets it, so that parallel rays have one focus however wide the lens.
 */
function throughLens({ x, y, angle, focal }: OpticsLens, at: Point, heading: Point): Point {
  const line = directionOf(angle);
  const side: Point = [-line[1], line[0]];
  const axis: Point = dot(side, heading) < 0 ? opposite(side) : side;
  const height = dot([at[0] - x, at[1] - y], line);
  const slope = dot(heading, line) / dot(heading, axis) - height / focal;
  return unit(along(axis, line, slope));
}

function unit([x, y]: Point): Point {
  const length = Math.hypot(x, y);
  return [x / length, y / length];
}

function opposite([x, y]: Point): Point {
  return [-x, -y];
}

/**
 * Uses the arc tangent, because near 0 the arc cosine turns rounding errors into a millionth of a
 * degree.
 */
function degreesBetween(a: Point, b: Point): number {
  const sine = Math.abs(a[0] * b[1] - a[1] * b[0]);
  return Math.atan2(sine, dot(a, b)) * degreesPerRadian;
}

function rounded([x, y]: Point): Point {
  return [roundReading(x), roundReading(y)];
}

function count(counts: Map<string, number>, id: string): void {
  counts.set(id, (counts.get(id) ?? 0) + 1);
}
