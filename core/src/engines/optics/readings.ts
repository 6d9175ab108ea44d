/*
 * Turns a finished bench trace into two results: a report for drawing, and a flat map of measured
 * values keyed by value name and element id. opticsReport converts the trace's maps into plain
 * records and rounds the screen positions. opticsValues reads the same trace together with the
 * design, counting rays by how they ended, copying the first angles noted at elements, and
 * summarising screen hits and each source's path. For a source with several rays it asks focusOf
 * for a focus, and a null answer leaves the focus values out.
 */
import type { DesignValueMap } from "../../protocol/messages.ts";
import { roundReading } from "../readings.ts";
import type { OpticsDesign } from "./document.ts";
import { degreesPerRadian, type Point } from "./geometry.ts";
import type { BenchTrace, OpticsMark, TracedRay } from "./tracer.ts";

/** The part of a traced bench that editors draw. */
export interface OpticsReport {
  kind: "optics";
  rays: TracedRay[];
  /** Where rays arrived, in cm from the screen's centre, by screen. */
  hits: Record<string, number[]>;
  marks: Record<string, OpticsMark>;
}

export function opticsReport({ rays, hits, marks }: BenchTrace): OpticsReport {
  return {
    kind: "optics",
    rays,
    hits: Object.fromEntries(
      [...hits].map(([screen, list]) => [
        screen,
        list.map(({ position }) => roundReading(position)),
      ]),
    ),
    marks: Object.fromEntries(marks),
  };
}

/** The values measured from the rays. A value that no ray yields is absent. */
export function opticsValues(design: OpticsDesign, trace: BenchTrace): DesignValueMap {
  const { mirrors = [], lenses = [], media = [], materials = [] } = design;
  const { rays, marks, events, totalReflections, hits } = trace;
  const values: DesignValueMap = {};

  const lensIds = new Set(lenses.map(({ id }) => id));
  for (const [id, { outgoing }] of marks) {
    if (lensIds.has(id)) values[`deflection:${id}`] = outgoing;
  }

  const ended = (...ends: TracedRay["end"][]) => rays.filter(({ end }) => ends.includes(end));
  values.rays = rays.length;
  values.rays_lost = ended("lost").length;
  values.rays_absorbed = ended("block", "screen").length;
  values.rays_limited = ended("limit").length;

  // The tracer enters a medium in this map only when it totally reflects a ray, so a missing entry
  // counts as 0.
  for (const { id } of media) values[`tir:${id}`] = totalReflections.get(id) ?? 0;
  values.tir_count = media.reduce((sum, { id }) => sum + (totalReflections.get(id) ?? 0), 0);
  const indices = new Map(materials.map(({ id, n }) => [id, n]));
  for (const { id, material } of media) {
    // With a bench index of 1 and a material of 1.5 the ratio is 0.667, and its arc sine about
    // 41.8 degrees. From a ratio of 1 upwards, light leaving for the bench is not totally
    // reflected, so the value stays absent.
    const ratio = (design.bench.n ?? 1) / indices.get(material)!;
    if (ratio < 1)
      values[`critical_angle:${id}`] = roundReading(Math.asin(ratio) * degreesPerRadian);
  }

  for (const { id } of [...mirrors, ...lenses, ...media]) {
    values[`events:${id}`] = events.get(id) ?? 0;
    const first = marks.get(id);
    if (!first) continue;
    values[`incidence:${id}`] = first.incidence;
    values[`outgoing:${id}`] = first.outgoing;
  }

  for (const [id, list] of hits) {
    values[`hits:${id}`] = list.length;
    values[`hit:${id}`] = Math.min(list.length, 1);
    const [first] = list;
    // Screens without hits still have an empty list. Stopping here avoids a division by 0 and the
    // infinities that Math.max and Math.min return for no arguments.
    if (!first) continue;
    const positions = list.map(({ position }) => position);
    const total = positions.reduce((sum, position) => sum + position, 0);
    values[`spot_center:${id}`] = roundReading(total / list.length);
    values[`spot_width:${id}`] = roundReading(Math.max(...positions) - Math.min(...positions));
    values[`hit_angle:${id}`] = roundReading(first.incidence);
  }

  for (const { id } of design.sources) {
    const own = rays.filter(({ source }) => source === id);
    // The middle ray stands for the whole source: index 2 of 5 rays, and index 2 of 4 as well.
    // Validation guarantees at least one ray.
    const { points } = own[own.length >> 1]!;
    const steps = points.slice(1).map((point, i) => [points[i]!, point] as const);
    const lengths = steps.map(([[x0, y0], [x1, y1]]) => Math.hypot(x1 - x0, y1 - y0));
    const [endX, endY] = points.at(-1)!;
    // A path with one point falls back to that point, and atan2(0, 0) then gives an angle of 0.
    const [beforeX, beforeY] = points.at(-2) ?? points[0]!;
    values[`path_length:${id}`] = roundReading(lengths.reduce((sum, length) => sum + length, 0));
    values[`end_x:${id}`] = endX;
    values[`end_y:${id}`] = endY;
    values[`exit_angle:${id}`] = roundReading(
      Math.atan2(endY - beforeY, endX - beforeX) * degreesPerRadian,
    );
    const focus = own.length >= 2 && focusOf(own);
    if (!focus) continue;
    values[`focus_x:${id}`] = roundReading(focus.x);
    values[`focus_y:${id}`] = roundReading(focus.y);
    values[`focus_spread:${id}`] = roundReading(focus.spread);
  }
  return values;
}

/**
 * The point nearest to the lines on which the rays end, by least squares, and the root mean square
 * of its distances to them; it may lie before the rays. Null when they are parallel.
 */
function focusOf(rays: TracedRay[]): { x: number; y: number; spread: number } | null {
  const lines: { from: Point; direction: Point }[] = [];
  for (const { points } of rays) {
    const [from, to] = [points.at(-2), points.at(-1)!];
    const length = from && Math.hypot(to[0] - from[0], to[1] - from[1]);
    if (!length || length < 1e-9) continue;
    lines.push({ from, direction: [(to[0] - from[0]) / length, (to[1] - from[1]) / length] });
  }

  // the normal equations of the squared distances
  let [xx, xy, yy, sumX, sumY] = [0, 0, 0, 0, 0];
  for (const {
    from: [x, y],
    direction: [ux, uy],
  } of lines) {
    // Each line adds the part of its position across its direction. The lines y = 0 and x = 2 give
    // xx = 1, yy = 1, xy = 0, sumX = 2 and sumY = 0, hence the point (2, 0).
    xx += uy * uy;
    xy -= ux * uy;
    yy += ux * ux;
    sumX += uy * uy * x - ux * uy * y;
    sumY += ux * ux * y - ux * uy * x;
  }
  const determinant = xx * yy - xy * xy;
  // The determinant is the sum of the squared sines of the angles between pairs of lines, so it is
  // 0 for parallel lines and for fewer than two. The negated test also catches NaN.
  if (!(Math.abs(determinant) > 1e-9)) return null;
  const x = (sumX * yy - xy * sumY) / determinant;
  const y = (xx * sumY - xy * sumX) / determinant;

  const squares = lines.map(({ from, direction: [ux, uy] }) => {
    // The direction has length 1, so this cross product is the signed distance to the line.
    const distance = (x - from[0]) * uy - (y - from[1]) * ux;
    return distance * distance;
  });
  const spread = Math.sqrt(squares.reduce((sum, square) => sum + square, 0) / lines.length);
  return { x, y, spread };
}
