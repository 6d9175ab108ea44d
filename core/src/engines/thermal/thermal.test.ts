/*
 * Runs the thermal engine through `DesignRun` and calls the rules directly. The runs are held
 * against closed forms, an energy balance over random networks, switching times within a tick,
 * snapshots and limits; the rules against tables of designs and edits with the messages they
 * should give. The helpers `body`, `film` and `network` supply defaults that each test overrides.
 * With these, 1 kg of water holds 4186 J/K and a surface passes 1 W/K, so most expected numbers
 * can be worked out by hand.
 */
import { describe, expect, test } from "vitest";
import {
  DesignRun,
  messagesOf,
  reasonOf,
  refusalOf,
  seededRandom,
} from "../../testing/designRuns.ts";
import type { ThermalBody, ThermalDesign, ThermalLink } from "./document.ts";
import type { ThermalEditorOptions } from "./editing.ts";
import { ThermalEngine } from "./engine.ts";
import type { ThermalReport } from "./readings.ts";
import { thermalRules } from "./rules.ts";

const water = { id: "water", conductivity: 0.6, density: 1000, specificHeat: 4186 };
const copper = { id: "copper", conductivity: 400, density: 8960, specificHeat: 385 };
const wool = { id: "wool", conductivity: 0.04, density: 30, specificHeat: 840 };

const body = (id: string, initial: number, more: Partial<ThermalBody> = {}): ThermalBody => ({
  id,
  material: "water",
  mass: 1,
  initial,
  x: 0,
  y: 0,
  ...more,
});
/** A surface of 1 W/K. */
const film = (id: string, a: string, b: string, more: Partial<ThermalLink> = {}): ThermalLink => ({
  id,
  a,
  b,
  area: 0.1,
  film: 10,
  ...more,
});
/**
 * Lists given in `parts` replace the empty ones. The surroundings at 20 degC are present unless a
 * test replaces them, but act on a body only through a link.
 */
const network = (parts: Partial<ThermalDesign>): ThermalDesign => ({
  schemaVersion: "0.1",
  kind: "thermal",
  ambient: { temperature: 20 },
  materials: [water, copper, wool],
  bodies: [],
  links: [],
  ...parts,
});
const cup = network({ bodies: [body("cup", 80)], links: [film("air", "cup", "ambient")] });

/**
 * The time step is in seconds, so `step(300)` covers 300 s by default.
 */
const run = (design: ThermalDesign, dt = 1) =>
  new DesignRun<ThermalReport>(new ThermalEngine(), design, "implicit-euler", dt);

describe("closed forms", () => {
  test("a cup cools exponentially", () => {
    const cooling = run(cup);
    // 4186 J/K divided by 1 W/K. Without a heater the cup settles at the 20 degC of the
    // surroundings.
    expect(cooling.values["time_constant:cup"]).toBe(4186);
    expect(cooling.values["steady_temperature:cup"]).toBe(20);
    expect(cooling.report.scale).toEqual([20, 80]);
    // An implicit step takes the heat flow at the new temperature: 20 + 60 * 4186 / 4187 =
    // 79.98567. The flow is therefore 59.98567 W rather than the 60 W at the start, and over 1 s
    // the same number is the energy in J.
    expect(cooling.step().values).toMatchObject({
      "temperature:cup": 79.985669931,
      "heat_flow:air": 59.985669931,
      heat_loss: 59.985669931,
      energy_out: 59.985669931,
      energy_error: 0,
    });
    // the scheme's own error over one time constant is dt / 2τ
    cooling.step(3599);
    // With the first step this makes 3600 s. The scheme is then off by about 0.0026 degC, within
    // the 0.005 that two digits allow.
    expect(cooling.values["temperature:cup"]).toBeCloseTo(20 + 60 * Math.exp(-3600 / 4186), 2);
  });

  test("the layers and surfaces of a wall add up", () => {
    const wall = film("wall", "room", "ambient", {
      area: 10,
      layers: [
        { material: "wool", thickness: 100 },
        { material: "copper", thickness: 2 },
      ],
      film: 8,
    });
    const { values } = run(
      network({
        bodies: [body("room", 0, { mass: 50 })],
        links: [wall],
        heaters: [{ id: "stove", body: "room", power: 100 }],
      }),
    );
    // Each layer adds its thickness in m over conductivity times area, and the film adds 1 / (8 *
    // 10). That is 0.25 + 0.0000005 + 0.0125, about 0.2625 K/W, so 100 W hold the room 26.25 degC
    // above the surroundings.
    const resistance = 0.1 / (0.04 * 10) + 0.002 / (400 * 10) + 1 / 80;
    expect(values["resistance:wall"]).toBeCloseTo(resistance, 9);
    expect(values["steady_temperature:room"]).toBeCloseTo(20 + 100 * resistance, 9);
  });

  test("two bodies meet at the mean of their temperatures, weighted by capacity", () => {
    const mixing = run(
      network({
        bodies: [body("hot", 90), body("cold", 10, { mass: 3 })],
        links: [film("contact", "hot", "cold", { area: 100 })],
      }),
    ).step(300);
    // The cold body has three times the capacity: (1 * 90 + 3 * 10) / 4 = 30. At 1000 W/K the
    // difference decays within seconds, so 300 s are ample.
    expect(mixing.values["temperature:hot"]).toBeCloseTo(30, 6);
    expect(mixing.values["temperature:cold"]).toBeCloseTo(30, 6);
    // Neither body is linked to a fixed temperature, so no steady value may be reported, although
    // both do come to rest.
    expect(mixing.values).not.toHaveProperty("steady_temperature:hot");
  });

  test("bodies that a metal joins still see their thin way out", () => {
    const joint = { layers: [{ material: "copper", thickness: 0.01 }], area: 100 };
    const leak = { layers: [{ material: "wool", thickness: 2000 }], area: 0.000001 };
    // The helper always adds a film, whose resistance would hide the extreme ratio; it is taken
    // off so that the layer alone counts.
    const { film: _, ...contact } = film("contact", "a", "b", joint);
    const { film: __, ...wayOut } = film("out", "b", "ambient", leak);
    // The joint conducts 4e9 W/K and the way out 2e-8 W/K. Adding the two in double precision
    // gives 4e9 again, so a solver that simply sums them loses the leak. The right answer is 1e-6
    // W times 5e7 K/W, 50 degC above the surroundings.
    const { values } = run(
      network({
        bodies: [body("a", 20), body("b", 20)],
        links: [contact, wayOut],
        heaters: [{ id: "spark", body: "a", power: 1e-6 }],
      }),
    );
    // the conductances differ by a factor of 2e17
    expect(values["steady_temperature:b"]).toBeCloseTo(20 + 1e-6 * (2 / (0.04 * 1e-6)), 6);
  });
});

test("the heat of random networks is all accounted for", () => {
  const random = seededRandom(5);
  for (let round = 0; round < 40; round++) {
    const bodies = Array.from({ length: 2 + Math.floor(random() * 10) }, (_, i) =>
      body(`b${i}`, random() * 100, { mass: 0.1 + random() * 5, fixed: random() < 0.2 }),
    );
    // Body 0 carries the heater, and freeing it also ensures that at least one body can store
    // heat.
    bodies[0]!.fixed = false;
    const links = Array.from({ length: 1 + Math.floor(random() * 20) }, (_, i) => {
      const a = Math.floor(random() * bodies.length);
      // The offset runs from 1 to one less than the number of bodies, so a link cannot join a body
      // to itself. With three bodies and a = 2, b is 0 or 1.
      const b = (a + 1 + Math.floor(random() * (bodies.length - 1))) % bodies.length;
      const end = random() < 0.3 ? "ambient" : `b${b}`;
      return film(`l${i}`, `b${a}`, end, { film: 0.1 + random() * 500 });
    });
    const heaters = [{ id: "h", body: "b0", power: random() * 200, from: 3.3, until: 61.7 }];
    // 200 steps of 0.7 s make 140 s. The heater switches at 3.3 s and 61.7 s, both inside a tick,
    // and its energy must still be that of exactly 58.4 s.
    const { values } = run(network({ bodies, links, heaters }), 0.7).step(200);
    expect(values["energy:h"]).toBeCloseTo(heaters[0]!.power * 58.4, 6);
    expect(values.energy_error).toBeCloseTo(0, 6);
    const free = bodies.filter(({ fixed }) => !fixed);
    // Works out the stored heat afresh from the final temperatures, so the engine's own balance is
    // not just compared with itself. Fixed bodies are left out because their temperature does not
    // change.
    const stored = free.reduce(
      (sum, { id, mass, initial }) => sum + mass! * 4186 * (values[`temperature:${id}`]! - initial),
      0,
    );
    expect(values.energy_stored).toBeCloseTo(stored, 3);
  }
});

test("heaters and sensors keep their times inside a tick", () => {
  // The pot has no link and holds 4186 J/K, so the plate warms it by 1 degC for each second it is
  // on.
  const heated = run(
    network({
      bodies: [body("pot", 20), body("lake", 5, { fixed: true })],
      heaters: [{ id: "plate", body: "pot", power: 4186, from: 5, until: 12 }],
      sensors: [
        { id: "warm", body: "pot", threshold: 22.5 },
        { id: "start", body: "pot", threshold: 20 },
        { id: "never", body: "lake", threshold: 50 },
      ],
    }),
    10,
  );
  // A threshold equal to the initial temperature counts as reached at 0 s; -1 stands for not
  // reached yet.
  expect(heated.values).toMatchObject({ "reached:start": 0, "reached:warm": -1 });
  // The plate is on for 5 s of this tick, which gives 5 * 4186 = 20930 J and 25 degC. The time for
  // 22.5 degC lies on the straight line across the tick, from 20 degC at 0 s to 25 degC at 10 s.
  // The power is the one at the end of the tick.
  expect(heated.step().values).toMatchObject({
    "energy:plate": 20930,
    "temperature:pot": 25,
    "reached:warm": 5,
    "power:plate": 4186,
  });
  // Two more seconds, up to 12 s, bring the total to 7 * 4186 = 29302 J. At 20 s the plate is off.
  expect(heated.step().values).toMatchObject({
    "energy:plate": 29302,
    "power:plate": 0,
    "reached:never": -1,
  });
  expect(heated.step().values["energy:plate"]).toBe(29302);
  expect(heated.report.scale).toEqual([0, 50]);
});

test("a run goes on from its snapshot, and earlier states keep their own values", () => {
  const design = network({
    bodies: [body("cup", 80), body("bath", 10, { fixed: true })],
    links: [film("air", "cup", "ambient"), film("side", "bath", "cup")],
    sensors: [{ id: "s", body: "cup", threshold: 79.9 }],
  });
  const first = run(design).step(20);
  // Taken after 20 ticks. The first run then goes on to ticks 21 and 521, and the restored one
  // must show the same values at both.
  const snapshot = first.client.call<object>("snapshot", {}, "snapshotData");
  const state = first.client.call<{ values: object }>("step", { ticks: 1 }, "state");
  const later = first.step(500).values;
  const second = run(design);
  second.client.call("restore", snapshot, "ok");
  // `state` was received before the first run took 500 more steps, so this also fails if the
  // engine overwrites values it has already handed out.
  expect(state.values).toEqual(second.step().values);
  expect(second.step(500).values).toEqual(later);
  // This network has one free body as well, so the number of saved temperatures alone cannot tell
  // the two apart.
  expect(() => run(cup).client.call("restore", snapshot, "ok")).toThrow(
    "snapshot does not belong to this network",
  );
});

test("a run ends at its limits", () => {
  const stove = { id: "stove", body: "cup", power: 100000 };
  // 100 kW heat 4186 J/K by almost 24 degC a second, or some 239 degC per tick, so the run stops
  // after about nine of the 360 ticks.
  const boiling = run({ ...cup, heaters: [stove] }, 10);
  const why = reasonOf(() => boiling.step(360));
  expect(why).toMatchObject({ reason: "overheating", body: "cup" });
  expect(why?.temperature).toBeGreaterThan(2000);
  // 360 ticks of 10 s reach exactly 3600 s, which is still allowed; only the next step throws. The
  // longest time step, 10 s, is likewise accepted.
  const patient = run(cup, 10).step(360);
  expect(() => patient.step()).toThrow("a thermal run lasts at most 3600 s");
  expect(() => run(cup, 10.1)).toThrow("the time step is above 0 and at most 10 s");
});

describe("refusals", () => {
  const layer = { material: "wool", thickness: 10 };
  // A link without its film has no resistance until a case gives it layers.
  const { film: _, ...bare } = film("l", "cup", "ambient");
  const withLinks = (...links: object[]) => ({ ...cup, links });
  const withHeater = (heater: object) => ({
    ...cup,
    heaters: [{ id: "h", body: "cup", power: 1, ...heater }],
  });
  const idRefusal =
    "invalid_design | ids must be unique names (a-z, 0-9, _), and 'ambient' is the surroundings";
  // Each text joins the reason, the message and the path in the design; an empty one means that
  // the design is accepted. The seventeen bodies share one id, so their case also shows that the
  // count is checked before the ids. `constructor` is a name that plain objects inherit, and a
  // lookup must not take it for a body.
  test.each<[object, string]>([
    [cup, ""],
    [
      { ...cup, ambient: null },
      "invalid_design | the surroundings need a temperature of -100 to 1000 degC | design/ambient",
    ],
    [
      { ...cup, bodies: Array(17).fill(cup.bodies[0]) },
      "limit_exceeded | more than 16 bodies | design/bodies",
    ],
    [{ ...cup, heaters: {} }, "invalid_design | 'heaters' must be a list | design/heaters"],
    [{ ...cup, bodies: [body("ambient", 1)] }, `${idRefusal} | design/bodies/0`],
    [{ ...cup, sensors: [{ id: "air", body: "cup" }] }, `${idRefusal} | design/sensors/0`],
    [
      { ...cup, bodies: [body("cup", 1, { fixed: true, mass: 0 })] },
      "invalid_design | body 'cup': mass 0.0001 to 10000 kg | design/bodies/0/mass",
    ],
    [
      withLinks(film("l", "cup", "constructor")),
      "invalid_design | link 'l' must join two existing bodies (or a body and the surroundings) | design/links/0",
    ],
    [
      withLinks(film("l", "cup", "cup")),
      "invalid_design | link 'l' joins 'cup' to itself | design/links/0",
    ],
    [
      withLinks({ ...bare, layers: [] }),
      "invalid_design | link 'l' needs at least one layer or a surface (film) - a path with no resistance does not exist | design/links/0",
    ],
    [
      withLinks({ ...bare, layers: Array(5).fill(layer) }),
      "limit_exceeded | link 'l': at most 4 layers | design/links/0/layers",
    ],
    [
      withLinks({ ...bare, layers: "thick" }),
      "invalid_design | link 'l': at most 4 layers | design/links/0/layers",
    ],
    [
      withHeater({ from: 5, until: 5 }),
      "invalid_design | heater 'h' is switched off before it is switched on | design/heaters/0",
    ],
    [
      withHeater({ until: 3601 }),
      "invalid_design | heater 'h': 'until' 0 to 3600 s | design/heaters/0/until",
    ],
  ])("%#: %j", (design, refusal) => {
    // The cast lets designs through that the types would forbid, such as a list given as an
    // object.
    expect(refusalOf(() => thermalRules.validate(design as ThermalDesign))).toBe(refusal);
  });

  test("surroundings that the design lacks cannot end a link", () => {
    // The cup's link still ends at `ambient`, a name that stands for something only while the
    // design has surroundings.
    const { ambient: _, ...alone } = cup;
    expect(refusalOf(() => thermalRules.validate(alone))).toContain("must join two existing");
  });
});

test("the value lookup knows exactly what the engine reports", () => {
  // Holds a thing on either side of each condition: fixed and free bodies, one without links, a
  // pair cut off from fixed temperatures, and sensors without a threshold and with one of 0.
  const design = network({
    bodies: [
      body("cup", 80),
      body("lake", 5, { fixed: true }),
      body("alone", 5),
      body("x", 5),
      body("y", 6),
    ],
    links: [film("air", "cup", "ambient"), film("xy", "x", "y")],
    heaters: [{ id: "h", body: "cup", power: 1 }],
    sensors: [
      { id: "s", body: "cup" },
      { id: "t", body: "cup", threshold: 0 },
    ],
  });
  const reported = Object.keys(run(design).values);
  const names = new Set(reported.map(key => key.split(":")[0]!));
  const ids = ["cup", "lake", "alone", "x", "y", "air", "xy", "h", "s", "t", "ambient", "nobody"];
  // Crosses each reported name with all ids, and also tries it alone. A lookup that knows too much
  // fails just like one that knows too little: `capacity:lake` or `temperature:nobody` must stay
  // unknown.
  const keys = [...names].flatMap(name => [name, ...ids.map(id => `${name}:${id}`)]);
  const known = keys.filter(key => thermalRules.value(design, key));
  expect(known.sort()).toEqual(reported.sort());
});

describe("edits", () => {
  const lesson = network({
    bodies: [body("cup", 80), body("lid", 20)],
    links: [
      film("air", "cup", "ambient", { layers: [{ material: "wool", thickness: 10 }] }),
      film("top", "cup", "lid"),
    ],
    heaters: [{ id: "h", body: "cup", power: 10 }],
    sensors: [{ id: "s", body: "cup" }],
  });
  // Moving, new layers, areas, powers and sensors are left out on purpose of the operations, and
  // no areas or films are offered, so the cases below can run into each refusal.
  const task: ThermalEditorOptions = {
    operations: ["thickness", "film", "delete", "mass", "link"],
    materials: ["wool"],
    thicknesses: [20],
    masses: [2],
    lockedLinks: ["top"],
  };
  const wall = lesson.links[0]!;
  // Keeps the second link as it is, so that the wall is the only difference from the lesson.
  const withWall = (change: Partial<ThermalLink>) => ({
    links: [{ ...wall, ...change }, lesson.links[1]!],
  });
  const { film: _, ...withoutFilm } = wall;
  const wool = (thickness: number) => ({ material: "wool", thickness });
  // With no links left, `air` may go because deleting is allowed, while the locked `top` is
  // refused. In the case with mass 3, three changes to one body give three messages.
  test.each<[string, Partial<ThermalDesign>, string[]]>([
    ["nothing", {}, []],
    [
      "the surroundings",
      { ambient: { temperature: 0 } },
      ["'ambient' cannot be changed in the editor"],
    ],
    ["an offered mass", { bodies: [body("cup", 80, { mass: 2 }), lesson.bodies[1]!] }, []],
    [
      "more than an offered mass",
      { bodies: [body("cup", 70, { mass: 3, x: 1 }), lesson.bodies[1]!] },
      [
        "body 'cup': this mass is not offered",
        "body 'cup' cannot be moved",
        "body 'cup': 'initial' cannot be changed in the editor",
      ],
    ],
    [
      "a body less",
      { bodies: [lesson.bodies[0]!] },
      ["bodies cannot be added or removed in the editor"],
    ],
    ["an offered thickness", withWall({ layers: [wool(20)] }), []],
    [
      "another thickness",
      withWall({ layers: [wool(15)] }),
      ["link 'air': this change of its layers is not allowed"],
    ],
    [
      "a layer more",
      withWall({ layers: [wool(20), wool(20)] }),
      ["link 'air': this change of its layers is not allowed"],
    ],
    ["a film less", { links: [withoutFilm, lesson.links[1]!] }, []],
    ["a locked link less", { links: [] }, ["link 'top' cannot be removed"]],
    [
      "a link more",
      { links: [...lesson.links, film("new", "lid", "ambient")] },
      [
        "link 'new' has an area the task does not offer",
        "link 'new' has a surface the task does not offer",
      ],
    ],
    [
      "heater and sensor",
      { heaters: [{ id: "h", body: "lid", power: 20 }], sensors: [{ id: "s", body: "lid" }] },
      [
        "heater 'h': this power is not offered",
        "heater 'h': 'body' cannot be changed in the editor",
        "sensor 's' cannot be moved in this task",
      ],
    ],
  ])("%s", (_name, change, problems) => {
    // A change replaces whole lists of the lesson. Comparing the full array also fixes the order
    // of the messages and rules out extra ones.
    expect(messagesOf(thermalRules.editProblems(lesson, { ...lesson, ...change }, task))).toEqual(
      problems,
    );
  });
});
