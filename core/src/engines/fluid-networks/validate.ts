import { roundTo } from "../../protocol/math.ts";
import {
  inRange,
  rangeText,
  requireAtMost,
  requireList,
  requireLists,
  requireRange,
  takeId,
  type ValueRange,
} from "../designChecks.ts";
import { refuseDesign } from "../designEngine.ts";
import { byId } from "../editRules.ts";
import { type FluidDesign, type FluidPipe, fluidLimits } from "./document.ts";
import { fluidNodeDistance } from "./pipeLength.ts";

const densityRange: ValueRange = [500, 2000, "kg/m^3"];
const viscosityRange: ValueRange = [0.1, 10000, "mPa*s"];
const gravityRange: ValueRange = [0.1, 30, "m/s^2"];
const lengthRange: ValueRange = [0.001, 1000, "m"];
const diameterRange: ValueRange = [0.1, 100, "mm"];
const levelRange: ValueRange = [0, 100, "m"];
const pressureRange: ValueRange = [0, 500, "kPa"];
const openedRange: ValueRange = [0.01, 1];
const farthest = 1000; // metres from the plan's origin, along each axis
const highest = 200; // metres above or below 0

/** Throws an `EngineError` for the first fault in a design without parameter references. */
export function validateFluidDesign(design: FluidDesign): void {
  if (typeof design !== "object" || design?.kind !== "fluid") {
    refuseDesign("the design is not a pipe network", "kind");
  }
  const { fluid, gravity } = design;
  if (!inRange(fluid?.density, densityRange) || !inRange(fluid.viscosity, viscosityRange)) {
    refuseDesign(
      `the liquid needs a density of ${rangeText(densityRange)} and a viscosity of ${rangeText(viscosityRange)}`,
      "fluid",
    );
  }
  if (gravity !== undefined) requireRange(gravity, gravityRange, "gravity is", "gravity");

  requireList(design.nodes, "nodes");
  requireList(design.pipes, "pipes");
  const { nodes, pipes, tanks = [], outlets = [] } = design;
  requireLists({ nodes, pipes, tanks, outlets }, fluidLimits);

  const taken = new Set<string>();
  const takeElement = (element: { id: string }, name: string, place: string) => {
    if (typeof element !== "object" || element === null) {
      refuseDesign(`${name} is an object`, place);
    }
    takeId(taken, element, "ids must be unique names (a-z, 0-9, _)", place);
  };

  nodes.forEach((node, i) => {
    const place = `nodes/${i}`;
    takeElement(node, "a node", place);
    const { id, x, y, z } = node;
    if (![x, y].every(coordinate => inRange(coordinate, [-farthest, farthest]))) {
      refuseDesign(`node '${id}' needs a place on the plan (x, y within ${farthest} m)`, place);
    }
    if (!inRange(z, [-highest, highest])) {
      refuseDesign(`node '${id}' needs a height z within ${highest} m`, `${place}/z`);
    }
  });
  if (nodes.length === 0) refuseDesign("a network needs at least one node", "nodes");

  const nodesById = byId(nodes);
  pipes.forEach((pipe, i) => {
    const place = `pipes/${i}`;
    takeElement(pipe, "a pipe", place);
    const { id, length, diameter } = pipe;
    const [a, b] = [nodesById.get(pipe.a), nodesById.get(pipe.b)];
    if (!a || !b || a === b) {
      refuseDesign(`pipe '${id}' must join two different existing nodes`, place);
    }
    requireRange(length, lengthRange, `pipe '${id}': length`, `${place}/length`);
    requireRange(diameter, diameterRange, `pipe '${id}': inner diameter`, `${place}/diameter`);
    const distance = fluidNodeDistance(a, b);
    if (length < distance - 1e-9) {
      refuseDesign(
        `pipe '${id}' is ${length} m long but its ends are ${roundTo(distance, 3)} m apart: a pipe is at least as long as the straight line between its ends`,
        `${place}/length`,
      );
    }
    checkFittings(pipe, place);
  });
  for (const fitting of ["valve", "pump"] as const) {
    const fitted = pipes.filter(pipe => pipe[fitting] !== undefined);
    requireAtMost(fluidLimits[`${fitting}s`], fitted.length, `${fitting}s`, "pipes");
  }

  const open = new Set<string>();
  const takeNode = (subject: string, node: string, place: string) => {
    if (!nodesById.has(node)) refuseDesign(`${subject}: node '${node}' does not exist`, place);
    if (open.has(node)) {
      refuseDesign(`node '${node}' has two tanks or a tank and an outlet`, place);
    }
    open.add(node);
  };
  tanks.forEach((tank, i) => {
    const place = `tanks/${i}`;
    takeElement(tank, "a tank", place);
    const subject = `tank '${tank.id}'`;
    takeNode(subject, tank.node, `${place}/node`);
    if (!inRange(tank.level, levelRange)) {
      refuseDesign(
        `${subject}: water level ${rangeText(levelRange)} above its node`,
        `${place}/level`,
      );
    }
  });
  outlets.forEach((outlet, i) => {
    const place = `outlets/${i}`;
    takeElement(outlet, "an outlet", place);
    takeNode(`outlet '${outlet.id}'`, outlet.node, `${place}/node`);
  });
  if (open.size === 0) {
    refuseDesign(
      "a network needs a tank or an outlet: without one its pressures are undefined",
      "tanks",
      "no_reference",
    );
  }
}

function checkFittings({ id, diameter, valve, pump }: FluidPipe, place: string): void {
  if (valve !== undefined) {
    if (valve?.opening !== 0 && !inRange(valve?.opening, openedRange)) {
      refuseDesign(
        `pipe '${id}': a valve's opening is 0 (closed) or 0.01 to 1 (open)`,
        `${place}/valve/opening`,
      );
    }
    if (valve.diameter !== undefined && !inRange(valve.diameter, [diameterRange[0], diameter])) {
      refuseDesign(
        `pipe '${id}': the valve's passage is ${diameterRange[0]} mm to the pipe's own diameter`,
        `${place}/valve/diameter`,
      );
    }
  }
  if (pump !== undefined) {
    requireRange(
      pump?.pressure,
      pressureRange,
      `pipe '${id}': a pump adds`,
      `${place}/pump/pressure`,
    );
  }
}
