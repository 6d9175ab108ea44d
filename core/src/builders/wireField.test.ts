/*
 * Tests that routed wires in circuit and logic drawings never suggest a connection that isn't
 * there. The broad tests make random drawings from fixed seeds, so a failing round can be
 * repeated, and label each wire and terminal with its net; `confusions` then lists every
 * misleading spot, and the list must be empty. Another test edits logic designs at random and
 * compares routing that reuses earlier searches with routing from scratch. Two small layouts pin
 * down particular ways.
 */
import { expect, test } from "vitest";
import type {
  CircuitPart,
  LogicDesign,
  LogicPart,
  LogicPartType,
  LogicPortRef,
  QuarterTurn,
} from "../lesson/builderTasks.ts";
import { distanceToSegment } from "../protocol/math.ts";
import { seededRandom } from "../testing/designRuns.ts";
import { circuitPortPosition, circuitPortsByType } from "./circuit/parts.ts";
import { circuitWireWays } from "./circuit/wireWays.ts";
import { logicHalfExtents, logicPortPosition } from "./logic/geometry.ts";
import { type LogicOffer, logicPartPorts } from "./logic/offer.ts";
import { type LogicWireSearches, routeLogicWires } from "./logic/route.ts";

type Point = readonly [x: number, y: number];

interface Drawn {
  way: readonly Point[];
  net: string;
}

/**
 * A leg runs from point i - 1 to point i, so the first point alone makes none.
 */
const lies = (point: Point, way: readonly Point[], reach: number) =>
  way.some((end, i) => i > 0 && distanceToSegment(point, way[i - 1]!, end) < reach);

/** What looks joined on the drawing although it isn't. */
function confusions(wires: readonly Drawn[], terminals: readonly { at: Point; net: string }[]) {
  return wires.flatMap(({ way, net }, i) => {
    // The reach is a little less than the 0.12 within which `WireField` takes two things to touch.
    const covered = terminals.filter(
      terminal => terminal.net !== net && lies(terminal.at, way, 0.1),
    );
    // points that are close together on one wire and both on another: no crossing
    const others = wires.slice(0, i).filter(other => other.net !== net);
    // Each wire is compared only with those before it, so a pair is reported once.
    const shared = others.filter(other =>
      way.slice(1).some(([x2, y2], leg) => {
        // `slice(1)` shifts the indexes by one, so `way[leg]` is the start of the leg that ends at
        // (x2, y2).
        const [x1, y1] = way[leg]!;
        // Points along the leg are at most 0.05 apart: a leg of length 1 gets 20 steps and so 21
        // points.
        const steps = Math.ceil(Math.hypot(x2 - x1, y2 - y1) / 0.05);
        let run = 0;
        for (let step = 0; step <= steps; step++) {
          const t = step / steps;
          const point = [x1 + t * (x2 - x1), y1 + t * (y2 - y1)] as const;
          // A square crossing puts at most one of these points on the other wire. Two in a row
          // mean that the wires lie on each other, and a miss in between starts the count again.
          run = lies(point, other.way, 1e-6) ? run + 1 : 0;
          if (run > 1) return true;
        }
        return false;
      }),
    );
    return [
      ...covered.map(terminal => `${net} over a terminal of ${terminal.net}`),
      ...shared.map(other => `${net} on ${other.net}`),
    ];
  });
}

test("in a circuit, only what is joined looks joined", () => {
  const random = seededRandom(27);
  const upTo = (count: number) => Math.floor(random() * count);
  const board = { width: 20, height: 12 };
  for (let round = 0; round < 60; round++) {
    const parts: CircuitPart[] = [];
    // A candidate that is too close to another part is dropped and its id used again, so the ids
    // run from r0 to r9. Centres lie on half units, from 1 to 19 across and from 1 to 11 down,
    // which keeps them a unit off the board's edge.
    while (parts.length < 10) {
      const part: CircuitPart = {
        id: `r${parts.length}`,
        type: "resistor",
        x: 1 + upTo(37) / 2,
        y: 1 + upTo(21) / 2,
        rot: (90 * upTo(4)) as QuarterTurn,
        value: 1,
      };
      if (parts.every(({ x, y }) => Math.hypot(x - part.x, y - part.y) > 2.2)) parts.push(part);
    }
    const port = () =>
      ({ part: parts[upTo(parts.length)]!.id, port: upTo(2) ? "a" : "b" }) as const;
    // Maps a terminal to another one that it has been joined with; `netOf` follows these steps to
    // the last name, which stands for the whole net. After a wire from r0.a to r1.b, both give
    // "r1.b".
    const nets = new Map<string, string>();
    const netOf = (name: string): string => (nets.has(name) ? netOf(nets.get(name)!) : name);
    const wires = Array.from({ length: 14 }, (_, i) => ({
      id: `w${i}`,
      a: port(),
      b: port(),
    })).filter(({ a, b }) => {
      // A wire within one net is left out. Entering it would make a name lead back to itself, and
      // `netOf` would never end. Up to 14 wires remain, perhaps with gaps in their ids.
      const [one, other] = [a, b].map(({ part, port }) => netOf(`${part}.${port}`));
      if (one !== other) nets.set(one!, other!);
      return one !== other;
    });
    const ways = circuitWireWays({ parts, wires }, board);
    // The nets are named only now that all wires have been joined, since a later wire can change
    // the name that stands for a net.
    const drawn = wires.map(({ id, a }) => ({
      way: ways.get(id)!,
      net: netOf(`${a.part}.${a.port}`),
    }));
    // Unwired terminals are included; each is a net of its own, so no wire may cover it.
    const terminals = parts.flatMap(part =>
      circuitPortsByType[part.type].map(port => ({
        at: circuitPortPosition(part, port),
        net: netOf(`${part.id}.${port}`),
      })),
    );
    expect(confusions(drawn, terminals), `round ${round}`).toEqual([]);
  }
});

test("a wire that goes round a part leaves room for its name", () => {
  const resistor = (id: string, x: number): CircuitPart => {
    return { id, type: "resistor", x, y: 5, rot: 0, value: 1 };
  };
  // Both ends are port a of resistors in the same row, so the wire has to get past one of the
  // bodies.
  const wire = { id: "w", a: { part: "r1", port: "a" }, b: { part: "r2", port: "a" } } as const;
  const parts = [resistor("r1", 5), resistor("r2", 9)];
  const corners = circuitWireWays({ parts, wires: [wire] }, { width: 14, height: 10 })
    .get("w")!
    .slice(1, -1);
  expect(corners).toHaveLength(2);
  // Both corners must be clear of the row at y = 5, so above 6.2 or below 3.8.
  for (const [, y] of corners) expect(Math.abs(y - 5)).toBeGreaterThan(1.2);
});

const logicTypes = ["switch", "and", "or", "not", "dff", "lamp"] as const;
/**
 * The ids equal the types, which is why an item can be used as a part type further down.
 */
const palette = logicTypes.map(type => ({ id: type, type, max: 32 }));
const logicParts: LogicOffer = {
  palette,
  byId: new Map(palette.map(entry => [entry.id, entry])),
  operations: new Set(),
};

/** A dozen parts beside each other, most of their inputs wired. */
function randomLogicDesign(upTo: (count: number) => number): LogicDesign {
  const parts: LogicPart[] = [];
  // Random places may not fit, so the tries are limited and a design can end up with fewer than 12
  // parts.
  for (let tries = 0; parts.length < 12 && tries < 500; tries++) {
    const item = logicTypes[upTo(logicTypes.length)]!;
    // Three parts in four stay unturned outright and the rest draw any of the four turns, so 13 in
    // 16 have rotation 0. Gates get 2 or 3 inputs; the cast to 2 only satisfies the type.
    const part: LogicPart = {
      ...{ id: `p${parts.length}`, item, x: 2 + upTo(52) / 2, y: 2 + upTo(32) / 2 },
      rot: (upTo(4) ? 0 : 90 * upTo(4)) as QuarterTurn,
      ...((item === "and" || item === "or") && { inputs: (2 + upTo(2)) as 2 }),
    };
    const half = logicHalfExtents(item, part);
    // Two parts are apart if there is at least 1 unit between their outlines in either direction.
    const free = parts.every(other => {
      const room = logicHalfExtents(other.item as LogicPartType, other);
      const [dx, dy] = [Math.abs(other.x - part.x), Math.abs(other.y - part.y)];
      return dx >= half.x + room.x + 1 || dy >= half.y + room.y + 1;
    });
    if (free) parts.push(part);
  }
  const ports = (side: "in" | "out") =>
    parts.flatMap(part =>
      logicPartPorts(part.item as LogicPartType, part)[side].map(
        port => ({ part: part.id, port }) as LogicPortRef,
      ),
    );
  const outputs = ports("out");
  // About three inputs in four get a wire. An input has one wire at most, while an output may feed
  // several.
  const wires = ports("in")
    .filter(() => upTo(4) > 0)
    .map((to, i) => ({ id: `w${i}`, from: outputs[upTo(outputs.length)]!, to }));
  return { version: 1, parts, wires };
}

test("in a logic circuit, only what is joined looks joined", () => {
  const random = seededRandom(5);
  const upTo = (count: number) => Math.floor(random() * count);
  for (let round = 0; round < 60; round++) {
    const design = randomLogicDesign(upTo);
    const { parts, wires } = design;
    const ways = routeLogicWires(design, logicParts, { width: 30, height: 20 });
    const nameOf = ({ part, port }: LogicPortRef) => `${part}.${port}`;
    // A net has the name of the output that drives it. Outputs and unwired inputs aren't in this
    // map and keep their own names.
    const netOf = new Map(wires.map(({ from, to }) => [nameOf(to), nameOf(from)]));
    const terminals = parts.flatMap(part => {
      const type = part.item as LogicPartType;
      const { in: inputs, out } = logicPartPorts(type, part);
      return [...inputs, ...out].map(port => {
        const name = `${part.id}.${port}`;
        return { at: logicPortPosition(type, part, port), net: netOf.get(name) ?? name };
      });
    });
    const drawn = wires.map(({ id, from }) => ({ way: ways.get(id)!, net: nameOf(from) }));
    expect(confusions(drawn, terminals), `round ${round}`).toEqual([]);
  }
});

test("after any edits a circuit's wires lie as they would without them", () => {
  const random = seededRandom(28);
  const upTo = (count: number) => Math.floor(random() * count);
  const board = { width: 30, height: 20 };
  let kept = 0;
  for (let round = 0; round < 12; round++) {
    // The searches are kept through all edits of a round, so each routing can draw on what the
    // earlier ones found.
    const searches: LogicWireSearches = new Map();
    let design = randomLogicDesign(upTo);
    const before = [design];
    for (let edit = 0; edit < 25; edit++) {
      // Collected before routing, so that a way found again as the very same array can be counted
      // as reused.
      const earlier = new Set([...searches.values()].map(({ way }) => way));
      const ways = routeLogicWires(design, logicParts, board, undefined, searches);
      expect(ways, `round ${round}, edit ${edit}`).toEqual(
        routeLogicWires(design, logicParts, board),
      );
      kept += [...ways.values()].filter(way => earlier.has(way)).length;

      const { parts, wires } = design;
      const { id } = parts[upTo(parts.length)]!;
      const wire = wires[upTo(wires.length)];
      // The edits are functions so that only the chosen one draws random numbers. The last returns
      // to an earlier design, as undoing would.
      const edits: (() => Partial<LogicDesign>)[] = [
        () => ({
          parts: parts.map(part =>
            part.id === id ? { ...part, x: 2 + upTo(52) / 2, y: 2 + upTo(32) / 2 } : part,
          ),
        }),
        () => ({ wires: wires.filter(({ from, to }) => from.part !== id && to.part !== id) }),
        () => ({ wires: wires.filter(other => other !== wire) }),
        // another output drives the wire's input
        () => ({
          wires: wires.map(other =>
            other === wire ? { ...other, from: wires[upTo(wires.length)]!.from } : other,
          ),
        }),
        () => before[upTo(before.length)]!,
      ];
      design = { ...design, ...edits[upTo(edits.length)]!() };
      before.push(design);
    }
  }
  // Without this the test would also pass if no search were ever reused.
  expect(kept).toBeGreaterThan(100);
});

test("wires that would seem one before a gate keep apart", () => {
  const palette = (["button", "and"] as const).map(type => ({ id: type, type, max: 2 }));
  const byId = new Map(palette.map(entry => [entry.id, entry]));
  const part = (id: string, item: string, x: number, y: number): LogicPart => {
    return { id, item, x, y, rot: 0, ...(item === "and" && { inputs: 2 }) };
  };
  const wire = (id: string, from: string, port: "a" | "b") => {
    return { id, from: { part: from, port: "y" }, to: { part: "g", port } } as const;
  };
  // The output of "l" is level with the gate's lower input, both at y = 5.5, though its wire
  // belongs to the upper one. Going straight on would lead it towards the wrong input.
  const ways = routeLogicWires(
    {
      version: 1,
      parts: [
        part("l", "button", 2.5, 5.5),
        part("r", "button", 2.5, 8.5),
        part("g", "and", 12, 5),
      ],
      wires: [wire("w1", "l", "a"), wire("w2", "r", "b")],
    },
    { palette, byId, operations: new Set() },
    { width: 24, height: 14 },
  );
  // the upper input's wire comes from below, but doesn't pass before the lower input
  expect(ways.get("w1")!.some(([x, y]) => x === 10.25 && y === 5.5)).toBe(false);
  // The lower wire turns at x = 9.75 and runs straight into its input for the last 0.75.
  expect(ways.get("w2")).toEqual([
    [4, 8.5],
    [9.75, 8.5],
    [9.75, 5.5],
    [10.5, 5.5],
  ]);
});
