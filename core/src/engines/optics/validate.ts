/*
 * Checks an optics design from the outside in and refuses it at the first fault, naming the place
 * in the design. validateOpticsDesign starts with the bench, whose sides later checks measure
 * against, then the lists, the names, each element by its list, and finally the rules that span
 * elements: the total of rays and overlapping media. The order matters, because later steps
 * compute with numbers and look up ids that earlier ones have checked. The tracer builds on these
 * guarantees and shares rayCount, so both agree on how many rays a source sends.
 */
import { outOfBounds } from "../../protocol/refusal.ts";
import { inRange, outside, requireRange, takeId, type ValueRange } from "../designChecks.ts";
import { isPositive } from "../designEngine.ts";
import { fromEachThing, requireDesignLists } from "../designLists.ts";
import {
  type OpticsBlock,
  type OpticsDesign,
  type OpticsElementList,
  type OpticsLens,
  type OpticsMedium,
  type OpticsSegment,
  type OpticsSource,
  opticsElementLists,
  opticsLimits,
  opticsLists,
} from "./document.ts";
import {
  mediumCorners,
  outline,
  type Point,
  pointInPolygon,
  segmentEnds,
  segmentsCross,
} from "./geometry.ts";
import { refuseOptics } from "./refusals.ts";

const indexRange: ValueRange = [1, 3];
const focalRange: ValueRange = [1, 1000, "cm"];
const spreadRange: ValueRange = [0, 180, "degrees"];

/** Throws an `EngineError` for the first fault in a design without parameter references. */
export function validateOpticsDesign(design: OpticsDesign): void {
  // The type of null is also "object"; the optional access to kind is what turns it away.
  if (typeof design !== "object" || design?.kind !== "optics") {
    refuseOptics("the design is not an optical bench", "kind");
  }
  const { bench } = design;
  // The smallest positive number as the lower end keeps a side of 0 out.
  const sideRange: ValueRange = [Number.MIN_VALUE, opticsLimits.bench];
  // The height is read only after the width has passed, which proves that there is a bench.
  if (!inRange(bench?.width, sideRange) || !inRange(bench.height, sideRange)) {
    refuseOptics(
      `the bench is at most ${opticsLimits.bench} cm on each side`,
      "bench",
      outOfBounds(0, opticsLimits.bench),
    );
  }
  if (bench.n !== undefined && !inRange(bench.n, indexRange)) {
    refuseOptics("the bench's refractive index is 1 to 3", "bench/n", outside(indexRange));
  }
  requireDesignLists(design, opticsLists);
  const { sources, materials = [] } = design;
  if (sources.length === 0)
    refuseOptics("a bench needs at least one light source", "sources", "needsOne");

  // Materials have a set of their own, so a material may share its name with an element. The media
  // are checked against it below.
  const materialIds = new Set<string>();
  materials.forEach((material, i) => {
    const place = `materials/${i}`;
    takeId(materialIds, material, "material ids must be unique names", place);
    if (!inRange(material.n, indexRange)) {
      refuseOptics(
        `material '${material.id}': refractive index 1 to 3 (nothing slows light below its speed in vacuum)`,
        `${place}/n`,
        outside(indexRange),
      );
    }
  });

  // One set serves all element lists, because the tracer keeps marks and events by id alone: a
  // mirror and a lens of the same name would be counted as one.
  const taken = new Set<string>();
  for (const list of opticsElementLists) {
    design[list]?.forEach((element, i) => {
      takeId(taken, element, "ids must be unique names (a-z, 0-9, _)", `${list}/${i}`);
    });
  }
  const { width, height } = bench;
  // The tolerance forgives rounding in computed corners and ends: on a bench 100 cm wide, x =
  // 100.0000000005 still passes.
  const onBench = ([x, y]: Point) =>
    inRange(x, [-1e-9, width + 1e-9]) && inRange(y, [-1e-9, height + 1e-9]);
  // Angle and length are checked first, since the ends are computed from them. Testing both ends
  // is enough, because a rectangle that holds them holds the line between them. A horizontal
  // mirror of 20 cm centred at x = 5 would reach x = -5 and is refused.
  const checkLine = (element: OpticsSegment, place: string) => {
    const { id, angle, length } = element;
    if (!Number.isFinite(angle) || !isPositive(length)) {
      refuseOptics(`'${id}' needs a direction and a length above 0`, place, "positive");
    }
    if (!segmentEnds(element).every(onBench))
      refuseOptics(`'${id}' must lie on the bench`, place, "offBench");
  };
  fromEachThing<OpticsDesign, void, OpticsElementList>(design, {
    sources(source, place) {
      const { id, type, x, y, angle } = source;
      if (!["ray", "beam", "point"].includes(type)) {
        refuseOptics("a source is a ray, a beam or a point", `${place}/type`);
      }
      if (!onBench([x, y]) || !Number.isFinite(angle)) {
        refuseOptics(
          `source '${id}' needs a place on the bench and a direction`,
          place,
          "offBench",
        );
      }
      // Width plus height exceeds the bench's diagonal: 160 against about 117 cm on a bench of 100
      // by 60.
      checkRays(source, place, width + height);
    },
    mirrors: checkLine,
    lenses(lens, place) {
      checkLine(lens, place);
      checkFocal(lens, place);
    },
    blocks(block, place) {
      checkLine(block, place);
      checkGap(block, place);
    },
    screens: checkLine,
    media(medium, place) {
      const { id, material } = medium;
      // The tracer and the readings look up a medium's index without a fallback, so its material
      // has to exist.
      if (!materialIds.has(material)) {
        refuseOptics(
          `medium '${id}': material '${material}' does not exist`,
          `${place}/material`,
          "missing",
        );
      }
      checkShape(medium, place, onBench);
    },
  });
  // Each count is known to be a positive whole number by now, so the sum is meaningful. Sources
  // within their own limit can still exceed this one together.
  if (sources.reduce((sum, source) => sum + rayCount(source), 0) > opticsLimits.totalRays) {
    refuseOptics(
      `more than ${opticsLimits.totalRays} rays`,
      "sources",
      { reason: "tooMany", most: opticsLimits.totalRays },
      "limit_exceeded",
    );
  }
  checkOverlaps(design.media ?? []);
}

/** How many rays a source sends. */
export function rayCount({ type, rays }: OpticsSource): number {
  // A single ray ignores the rays member. For other types it may still be undefined until
  // checkRays has refused that.
  return type === "ray" ? 1 : rays!;
}

function checkRays(source: OpticsSource, place: string, longestWidth: number): void {
  const { id, type, width, spread } = source;
  const count = rayCount(source);
  // A count of 0, 2.5 or undefined makes the design invalid, while a whole number that is too high
  // is reported as an exceeded limit.
  const whole = Number.isInteger(count) && count > 0;
  if (!whole || count > opticsLimits.rays) {
    refuseOptics(
      `source '${id}': 1 to ${opticsLimits.rays} rays`,
      `${place}/rays`,
      { reason: "between", lowest: 1, highest: opticsLimits.rays },
      whole ? "limit_exceeded" : "invalid_design",
    );
  }
  // Width matters only for a beam and spread only for a point source, so stray values on other
  // types are not checked.
  if (type === "beam" && !(isPositive(width) && width <= longestWidth)) {
    refuseOptics(`beam '${id}' needs a width`, `${place}/width`, "positive");
  }
  if (type === "point") {
    requireRange(spread, spreadRange, `point source '${id}': spread`, `${place}/spread`);
  }
}

function checkFocal({ id, focal }: OpticsLens, place: string): void {
  // The type is tested first because Math.abs would turn a numeric string into a number. The sign
  // is ignored, so -50 passes, while 0, by which the tracer would divide, does not.
  if (typeof focal !== "number" || !inRange(Math.abs(focal), focalRange)) {
    refuseOptics(
      `lens '${id}': focal length 1 to 1000 cm (negative: a diverging lens)`,
      `${place}/focal`,
      outside(focalRange),
    );
  }
}

function checkGap({ id, gap, length }: OpticsBlock, place: string): void {
  // The gap leaves two pieces: a block of 10 cm with a gap of 4 keeps 3 cm on each side. With a
  // gap as long as the block nothing would be left.
  if (gap !== undefined && !(isPositive(gap) && gap < length)) {
    refuseOptics(
      `block '${id}': the gap is shorter than the block`,
      `${place}/gap`,
      outOfBounds(0, length),
    );
  }
}

function checkShape(medium: OpticsMedium, place: string, onBench: (point: Point) => boolean): void {
  const { id, shape } = medium;
  if (shape === "polygon") {
    const { points } = medium;
    const corners =
      Array.isArray(points) &&
      points.length >= 3 &&
      points.length <= opticsLimits.corners &&
      points.every(point => Array.isArray(point) && onBench(point));
    if (!corners) {
      refuseOptics(
        `medium '${id}': 3 to ${opticsLimits.corners} corners on the bench`,
        `${place}/points`,
        "offBench",
      );
    }
  } else {
    const { x, y, w, h, angle = 0 } = medium;
    const rectangle =
      shape === "rect" && isPositive(w) && isPositive(h) && [x, y, angle].every(Number.isFinite);
    // An unknown shape also ends here, as only "rect" passes.
    if (!rectangle) {
      refuseOptics(`medium '${id}' is a rectangle (x, y, w, h) or a polygon`, place);
    }
  }
  const corners = mediumCorners(medium);
  // For a rectangle this is the first test of its place; until now its numbers were only known to
  // be finite.
  if (!corners.every(onBench))
    refuseOptics(`medium '${id}' must lie on the bench`, place, "offBench");
  const sides = outline(corners);
  // Each pair of sides is compared once, 6 pairs for four sides. Neighbouring sides share a
  // corner, so segmentsCross must not count a mere touch at the ends.
  if (sides.some((side, k) => sides.slice(k + 1).some(other => segmentsCross(side, other)))) {
    refuseOptics(`medium '${id}': its edges cross each other`, place, "overlap");
  }
}

/** A point of the bench is in one material at the most. */
function checkOverlaps(media: readonly OpticsMedium[]): void {
  const earlier: { id: string; corners: Point[] }[] = [];
  media.forEach((medium, i) => {
    const { id } = medium;
    const corners = mediumCorners(medium);
    // Comparing with earlier media only covers each pair once and puts the blame on the later one.
    // The tracer takes the first medium that holds a point, so an overlap would make the list
    // order decide the index.
    for (const other of earlier) {
      if (overlap(corners, other.corners)) {
        refuseOptics(
          `media '${other.id}' and '${id}' overlap: a point would be in two materials`,
          `media/${i}`,
          "twoMaterials",
        );
      }
    }
    earlier.push({ id, corners });
  });
}

/**
 * Corners are tested both ways because either shape may lie wholly inside the other without any
 * sides crossing. The sides are needed for two bars that form a cross, where neither has a corner
 * in the other.
 */
function overlap(a: Point[], b: Point[]): boolean {
  return (
    a.some(corner => pointInPolygon(corner, b)) ||
    b.some(corner => pointInPolygon(corner, a)) ||
    outline(a).some(side => outline(b).some(other => segmentsCross(side, other)))
  );
}
