/*
 * Checks a pipe-network design and stops at the first fault, passing `refuseFluid` or a shared
 * range check a message and the place of the fault. The liquid, gravity and the presence of the
 * lists come first, since the walk over the elements relies on them. That walk fills a map of
 * nodes, which the pipe, tank and outlet checks look up, so nodes have to be visited before the
 * rest. It also collects the ids, the nodes with a tank or outlet and the fitting counts. That one
 * node has a fixed pressure can only be judged once the walk is over.
 */
import { roundTo } from "../../protocol/math.ts";
import {
  inRange,
  outside,
  rangeText,
  requireAtMost,
  requireRange,
  takeId,
  type ValueRange,
} from "../designChecks.ts";
import { fromEachThing, requireDesignLists } from "../designLists.ts";
import {
  type FluidDesign,
  type FluidNode,
  type FluidPipe,
  fluidLimits,
  fluidLists,
} from "./document.ts";
import { fluidNodeDistance } from "./pipeLength.ts";
import { refuseFluid } from "./refusals.ts";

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
  // `typeof null` is "object" as well, so the optional chain is what turns a null design into a
  // refusal instead of a TypeError.
  if (typeof design !== "object" || design?.kind !== "fluid") {
    refuseFluid("the design is not a pipe network", "kind");
  }
  const { fluid, gravity } = design;
  if (!inRange(fluid?.density, densityRange) || !inRange(fluid.viscosity, viscosityRange)) {
    // If both values are out of range, the reason given is the density's; the viscosity is named
    // only once the density fits.
    refuseFluid(
      `the liquid needs a density of ${rangeText(densityRange)} and a viscosity of ${rangeText(viscosityRange)}`,
      "fluid",
      inRange(fluid?.density, densityRange) ? outside(viscosityRange) : outside(densityRange),
    );
  }
  if (gravity !== undefined) requireRange(gravity, gravityRange, "gravity is", "gravity");

  requireDesignLists(design, fluidLists);
  if (design.nodes.length === 0) {
    refuseFluid("a network needs at least one node", "nodes", "needsOne");
  }

  // One set serves nodes, pipes, tanks and outlets, so a tank may not take the id of a node
  // either.
  const taken = new Set<string>();
  const takeElement = (element: { id: string }, name: string, place: string) => {
    if (typeof element !== "object" || element === null) {
      refuseFluid(`${name} is an object`, place);
    }
    takeId(taken, element, "ids must be unique names (a-z, 0-9, _)", place);
  };
  const nodes = new Map<string, FluidNode>();
  // Nodes that already have a tank or an outlet. Both kinds share the set, because each would fix
  // the pressure there and a second one could contradict the first.
  const open = new Set<string>();
  const takeNode = (subject: string, node: string, place: string) => {
    if (!nodes.has(node))
      refuseFluid(`${subject}: node '${node}' does not exist`, place, "missing");
    if (open.has(node)) {
      refuseFluid(`node '${node}' has two tanks or a tank and an outlet`, place, "openTwice");
    }
    open.add(node);
  };
  const fitted = { valve: 0, pump: 0 };

  fromEachThing<FluidDesign, void>(design, {
    nodes(node, place) {
      takeElement(node, "a node", place);
      checkPlace(node, place);
      nodes.set(node.id, node);
    },
    pipes(pipe, place) {
      takeElement(pipe, "a pipe", place);
      checkPipe(pipe, nodes.get(pipe.a), nodes.get(pipe.b), place);
      checkFittings(pipe, place);
      for (const fitting of ["valve", "pump"] as const) {
        if (pipe[fitting]) fitted[fitting]++;
        // Compared after each pipe, so the walk ends at the pipe that exceeds the limit.
        requireAtMost(fluidLimits[`${fitting}s`], fitted[fitting], `${fitting}s`, "pipes");
      }
    },
    tanks(tank, place) {
      takeElement(tank, "a tank", place);
      const subject = `tank '${tank.id}'`;
      takeNode(subject, tank.node, `${place}/node`);
      if (!inRange(tank.level, levelRange)) {
        refuseFluid(
          `${subject}: water level ${rangeText(levelRange)} above its node`,
          `${place}/level`,
          outside(levelRange),
        );
      }
    },
    outlets(outlet, place) {
      takeElement(outlet, "an outlet", place);
      takeNode(`outlet '${outlet.id}'`, outlet.node, `${place}/node`);
    },
  });
  if (open.size === 0) {
    refuseFluid(
      "a network needs a tank or an outlet: without one its pressures are undefined",
      "tanks",
      "noReference",
      "no_reference",
    );
  }
}

function checkPlace({ id, x, y, z }: FluidNode, place: string): void {
  if (![x, y].every(coordinate => inRange(coordinate, [-farthest, farthest]))) {
    refuseFluid(
      `node '${id}' needs a place on the plan (x, y within ${farthest} m)`,
      place,
      "outside",
    );
  }
  if (!inRange(z, [-highest, highest])) {
    refuseFluid(
      `node '${id}' needs a height z within ${highest} m`,
      `${place}/z`,
      outside([-highest, highest]),
    );
  }
}

function checkPipe(
  { id, length, diameter }: FluidPipe,
  a: FluidNode | undefined,
  b: FluidNode | undefined,
  place: string,
): void {
  // An unknown node id arrives here as undefined from the map lookup. When both nodes exist, the
  // only fault left is that they are the same one.
  if (!a || !b || a === b) {
    refuseFluid(
      `pipe '${id}' must join two different existing nodes`,
      place,
      a && b ? "selfJoin" : "missing",
    );
  }
  requireRange(length, lengthRange, `pipe '${id}': length`, `${place}/length`);
  requireRange(diameter, diameterRange, `pipe '${id}': inner diameter`, `${place}/diameter`);
  const distance = fluidNodeDistance(a, b);
  // A pipe may be longer than the gap but not shorter. With ends 5 m apart, 5 passes and 4.999 is
  // refused; the 1e-9 m margin keeps rounding in the distance from refusing an exact fit.
  if (length < distance - 1e-9) {
    refuseFluid(
      `pipe '${id}' is ${length} m long but its ends are ${roundTo(distance, 3)} m apart: a pipe is at least as long as the straight line between its ends`,
      `${place}/length`,
      "tooShort",
    );
  }
}

function checkFittings({ id, diameter, valve, pump }: FluidPipe, place: string): void {
  if (valve !== undefined) {
    // Closed is a case of its own, because the range for open valves starts at 0.01: 0 passes,
    // 0.005 does not.
    if (valve?.opening !== 0 && !inRange(valve?.opening, openedRange)) {
      refuseFluid(
        `pipe '${id}': a valve's opening is 0 (closed) or 0.01 to 1 (open)`,
        `${place}/valve/opening`,
        outside(openedRange),
      );
    }
    // The upper bound is the pipe's own diameter, so `checkPipe` must have accepted that first. In
    // a 20 mm pipe the passage may be 0.1 to 20 mm.
    if (valve.diameter !== undefined && !inRange(valve.diameter, [diameterRange[0], diameter])) {
      refuseFluid(
        `pipe '${id}': the valve's passage is ${diameterRange[0]} mm to the pipe's own diameter`,
        `${place}/valve/diameter`,
        outside([diameterRange[0], diameter]),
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
