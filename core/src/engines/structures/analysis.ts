import { EngineError } from "../../protocol/engine.ts";
import type { DesignValueMap } from "../../protocol/messages.ts";
import { fromEachThing } from "../designLists.ts";
import { largestMagnitude, solveLinear } from "../linear.ts";
import { roundReading } from "../readings.ts";
import type { StructureDesign, StructureMaterial, SupportType, TrussList } from "./document.ts";
import { instabilityError } from "./instability.ts";

/** The part of a solved truss that editors draw. */
export interface StructureReport {
  kind: "structure";
  /** Displacements in metres by node id. */
  nodes: Record<string, { dx: number; dy: number }>;
  /**
   * By member id: newton with tension positive, MPa, and the load as a share of what the bar can
   * bear.
   */
  members: Record<string, { force: number; stress: number; utilization: number }>;
  /** Newton, by the id of each supported node. */
  reactions: Record<string, { rx: number; ry: number }>;
  issues: StructureIssue[];
  /** The factor by which a drawing enlarges the displacements; 0 when nothing moves. */
  deformationScale: number;
}

/** A bar that fails: its stress against the yield stress (MPa) or its push against Euler's (N). */
export interface StructureIssue {
  code: "yield" | "buckling";
  member: string;
  value: number;
  limit: number;
}

interface Bar {
  id: string;
  material: StructureMaterial;
  /** Node indices. */
  a: number;
  b: number;
  length: number;
  /** The direction from a to b. */
  c: number;
  s: number;
  /** m² */
  area: number;
  /** N/m */
  stiffness: number;
  mass: number;
}

const standardGravity = 9.80665; // m/s²
const largestFactor = 1000; // the largest safety factor reported
const slack = 1 + 1e-12; // a bar exactly at its limit holds
const heldAxes: Record<SupportType, [x: number, y: number]> = {
  pin: [1, 1],
  roller: [0, 1],
  guide: [1, 0],
};

/**
 * Solves a validated truss by the direct stiffness method (small displacements, linear-elastic
 * bars) and checks every bar for yield and Euler buckling. Throws an `EngineError` for a truss that
 * cannot stand.
 */
export function analyzeTruss(design: StructureDesign): {
  values: DesignValueMap;
  report: StructureReport;
} {
  const { nodes, supports } = design;
  const indexOf = new Map(nodes.map((node, i) => [node.id, i]));
  const bars = barsOf(design, indexOf);
  const joined = new Set(bars.flatMap(bar => [bar.a, bar.b]));
  nodes.forEach((node, i) => {
    if (!joined.has(i)) throw instabilityError({ node: node.id }, i);
  });

  // node i moves along x with freedom 2i and along y with freedom 2i + 1
  const load = new Float64Array(2 * nodes.length);
  const held = new Uint8Array(load.length);
  fromEachThing<StructureDesign, void, Exclude<TrussList, "nodes" | "members">>(design, {
    supports({ node, type }) {
      held.set(heldAxes[type], 2 * indexOf.get(node)!);
    },
    loads({ node, fx, fy }) {
      const i = indexOf.get(node)!;
      load[2 * i]! += fx;
      load[2 * i + 1]! += fy;
    },
  });
  if (design.selfWeight) addWeights(load, bars, design.gravity ?? standardGravity);
  const stiffness = stiffnessOf(bars, load.length);
  const moved = displacements(stiffness, load, held, (freedom, aside) => {
    const i = freedom >> 1;
    const moves = freedom % 2 === 0 ? "x" : "y";
    // a node on a steep bar swings aside and hardly moves up and down; 1.1 leaves out 45°
    const mostly = moves === "y" && !held[freedom - 1] && Math.abs(aside) > 1.1 ? "x" : moves;
    throw instabilityError({ node: nodes[i]!.id, moves, mostly }, i);
  });
  const reaction = reactions(stiffness, load, held, moved);

  const values: DesignValueMap = { node_count: nodes.length, member_count: bars.length };
  const set = (key: string, value: number) => {
    // rounding can overflow for the largest numbers
    const reading = roundReading(value);
    if (!Number.isFinite(reading)) throw notFinite();
    values[key] = reading;
    return reading;
  };
  const report: StructureReport = {
    kind: "structure",
    nodes: {},
    members: {},
    reactions: {},
    issues: [],
    deformationScale: 0,
  };

  let farthestMove = 0;
  nodes.forEach(({ id }, i) => {
    const [dx, dy] = [moved[2 * i]!, moved[2 * i + 1]!];
    const distance = Math.hypot(dx, dy);
    farthestMove = Math.max(farthestMove, distance);
    report.nodes[id] = { dx, dy };
    set(`dx:${id}`, dx * 1000);
    set(`dy:${id}`, dy * 1000);
    set(`displacement:${id}`, distance * 1000);
  });
  set("max_displacement", farthestMove * 1000);
  report.deformationScale = deformationScale(nodes, farthestMove);

  const supported = new Set(supports.map(support => support.node));
  let [unbalancedX, unbalancedY] = [0, 0];
  nodes.forEach(({ id }, i) => {
    const rx = set(`reaction_x:${id}`, reaction[2 * i]!);
    const ry = set(`reaction_y:${id}`, reaction[2 * i + 1]!);
    if (supported.has(id)) report.reactions[id] = { rx, ry };
    unbalancedX += reaction[2 * i]! + load[2 * i]!;
    unbalancedY += reaction[2 * i + 1]! + load[2 * i + 1]!;
  });
  set("equilibrium_error", Math.hypot(unbalancedX, unbalancedY));

  let [mass, totalLength, maxTension, maxCompression, maxStress] = [0, 0, 0, 0, 0];
  let [yieldFactor, bucklingFactor] = [largestFactor, largestFactor];
  let [failedMembers, zeroForceMembers] = [0, 0];
  for (const bar of bars) {
    const { id, a, b, c, s, length } = bar;
    const elongation =
      c * (moved[2 * b]! - moved[2 * a]!) + s * (moved[2 * b + 1]! - moved[2 * a + 1]!);
    const force = bar.stiffness * elongation;
    const check = checkBar(bar, force);
    report.issues.push(...check.issues);
    report.members[id] = {
      force: set(`force:${id}`, force),
      stress: set(`stress:${id}`, check.stress),
      utilization: 0,
    };
    set(`strain:${id}`, elongation / length);
    set(`elongation:${id}`, elongation * 1000);
    set(`length:${id}`, length);
    report.members[id].utilization = set(`utilization:${id}`, check.utilization);

    mass += bar.mass;
    totalLength += length;
    maxTension = Math.max(maxTension, force);
    maxCompression = Math.max(maxCompression, -force);
    maxStress = Math.max(maxStress, Math.abs(check.stress));
    yieldFactor = Math.min(yieldFactor, check.yieldFactor);
    bucklingFactor = Math.min(bucklingFactor, check.bucklingFactor);
    if (check.utilization > slack) failedMembers++;
    if (Math.abs(force) <= 1e-6) zeroForceMembers++;
  }
  set("mass", mass);
  set("total_length", totalLength);
  set("max_tension", maxTension);
  set("max_compression", maxCompression);
  set("max_stress", maxStress);
  set("yield_factor", yieldFactor);
  set("buckling_factor", bucklingFactor);
  set("safety_factor", Math.min(yieldFactor, bucklingFactor));
  values.failed_members = failedMembers;
  values.zero_force_members = zeroForceMembers;
  return { values, report };
}

function barsOf(design: StructureDesign, indexOf: Map<string, number>): Bar[] {
  const materials = new Map(design.materials.map(material => [material.id, material]));
  return design.members.map(member => {
    const [a, b] = [indexOf.get(member.a)!, indexOf.get(member.b)!];
    const [from, to] = [design.nodes[a]!, design.nodes[b]!];
    const length = Math.hypot(to.x - from.x, to.y - from.y);
    const material = materials.get(member.material)!;
    const area = member.area * 1e-6;
    return {
      id: member.id,
      material,
      a,
      b,
      length,
      c: (to.x - from.x) / length,
      s: (to.y - from.y) / length,
      area,
      stiffness: (material.E * 1e9 * area) / length,
      mass: material.density * area * length,
    };
  });
}

/** Hangs half of each bar's weight on either end. */
function addWeights(load: Float64Array, bars: readonly Bar[], gravity: number): void {
  for (const { a, b, mass } of bars) {
    load[2 * a + 1]! -= (mass * gravity) / 2;
    load[2 * b + 1]! -= (mass * gravity) / 2;
  }
}

/** The global stiffness matrix, dense and row by row. */
function stiffnessOf(bars: Bar[], size: number): Float64Array {
  const matrix = new Float64Array(size * size);
  for (const { a, b, c, s, stiffness } of bars) {
    // how the freedoms ax, ay, bx, by stretch the bar
    const freedoms = [2 * a, 2 * a + 1, 2 * b, 2 * b + 1];
    const stretch = [-c, -s, c, s];
    for (let i = 0; i < 4; i++) {
      for (let j = 0; j < 4; j++) {
        matrix[freedoms[i]! * size + freedoms[j]!]! += stiffness * stretch[i]! * stretch[j]!;
      }
    }
  }
  return matrix;
}

/**
 * Returns the displacement along every freedom. Calls `loose`, which throws, for one that nothing
 * holds, and tells how far the free one before it moves for each metre of it.
 */
function displacements(
  stiffness: Float64Array,
  load: Float64Array,
  held: Uint8Array,
  loose: (freedom: number, before: number) => never,
): Float64Array {
  const size = load.length;
  const free = [...held.keys()].filter(i => !held[i]);
  const matrix = new Float64Array(free.length ** 2);
  free.forEach((row, i) => {
    free.forEach((column, j) => {
      matrix[i * free.length + j] = stiffness[row * size + column]!;
    });
  });
  const largest = largestMagnitude(Float64Array.from(free, i => stiffness[i * size + i]!));
  if (!Number.isFinite(largest)) throw notFinite();
  const solution = solveLinear(
    matrix,
    Float64Array.from(free, i => load[i]!),
    1e-10 * (largest || 1),
    (column, before) => loose(free[column]!, before),
  );
  const moved = new Float64Array(size);
  free.forEach((freedom, i) => {
    moved[freedom] = solution[i]!;
  });
  if (!moved.every(Number.isFinite)) throw notFinite();
  return moved;
}

/** The forces with which the supports balance the loads; 0 along free directions. */
function reactions(
  stiffness: Float64Array,
  load: Float64Array,
  held: Uint8Array,
  moved: Float64Array,
): Float64Array {
  const size = load.length;
  return load.map((applied, row) => {
    if (!held[row]) return 0;
    let force = -applied;
    for (let column = 0; column < size; column++) {
      force += stiffness[row * size + column]! * moved[column]!;
    }
    return force;
  });
}

/** Judges one bar under its axial force in newton, tension positive. */
function checkBar({ id, material, length, area }: Bar, force: number) {
  const stress = force / area / 1e6; // MPa
  const size = Math.abs(stress);
  const issues: StructureIssue[] = [];
  let utilization = size / material.yield;
  if (utilization > slack) {
    issues.push({ code: "yield", member: id, value: roundReading(size), limit: material.yield });
  }
  let bucklingFactor = largestFactor;
  const push = -force;
  if (push > 1e-9) {
    const secondMoment = area ** 2 / (4 * Math.PI); // of a solid round bar
    const eulerLoad = (Math.PI ** 2 * material.E * 1e9 * secondMoment) / length ** 2;
    bucklingFactor = eulerLoad / push;
    utilization = Math.max(utilization, push / eulerLoad);
    if (push > eulerLoad * slack) {
      const [value, limit] = [roundReading(push), roundReading(eulerLoad)];
      issues.push({ code: "buckling", member: id, value, limit });
    }
  }
  const yieldFactor = size > 1e-12 ? material.yield / size : largestFactor;
  return { stress, utilization, yieldFactor, bucklingFactor, issues };
}

/**
 * The largest 1, 2 or 5 times a power of ten that shows no displacement as more than 5 % of the
 * truss's span.
 */
function deformationScale(
  nodes: readonly { x: number; y: number }[],
  farthestMove: number,
): number {
  if (farthestMove === 0) return 0;
  let span = 0;
  for (const p of nodes) {
    for (const q of nodes) span = Math.max(span, Math.hypot(p.x - q.x, p.y - q.y));
  }
  const factor = (0.05 * span) / farthestMove;
  let power = 1;
  while (10 * power <= factor && power < 1e12) power *= 10;
  while (power > factor && power > 1e-12) power /= 10;
  const ratio = factor / power;
  return ratio >= 5 ? 5 * power : ratio >= 2 ? 2 * power : power;
}

function notFinite(): EngineError {
  return new EngineError("numerical_failure", "the solution is not finite");
}
