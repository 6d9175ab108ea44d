import { describe, expect, it } from "vitest";
import type { ControlDesign } from "../../../core/src/engines/control-systems/document.ts";
import type { FluidDesign } from "../../../core/src/engines/fluid-networks/document.ts";
import { solvePipeNetwork } from "../../../core/src/engines/fluid-networks/solution.ts";
import type { OpticsDesign } from "../../../core/src/engines/optics/document.ts";
import type { PcbDesign } from "../../../core/src/engines/pcb-design/document.ts";
import { analyzeTruss } from "../../../core/src/engines/structures/analysis.ts";
import type { StructureDesign } from "../../../core/src/engines/structures/document.ts";
import type { ThermalDesign } from "../../../core/src/engines/thermal/document.ts";
import { quaternionFromEulerDeg, rotateByQuaternion } from "../../../core/src/protocol/math.ts";
import type { DesignScene } from "../stage/scenes.ts";
import { colourRamp } from "./colourRamp.ts";
import { controlColours, controlScene } from "./control/scene.ts";
import { fluidScene } from "./fluid/scene.ts";
import { lightOn } from "./optics/light.ts";
import { opticsScene } from "./optics/scene.ts";
import { pcbScene } from "./pcb/scene.ts";
import { trussScene } from "./structure/scene.ts";
import { thermalColours, thermalScene } from "./thermal/scene.ts";

const head = { schemaVersion: "0.1" } as const;
const ids = (scene: DesignScene, start: string) =>
  scene.visuals.map(({ id }) => id).filter(id => id.startsWith(start));

function find(scene: DesignScene, id: string) {
  const visual = scene.visuals.find(candidate => candidate.id === id);
  if (visual?.geometry.kind !== "primitive") throw new Error(`no primitive ${id}`);
  const { position = [0, 0, 0], rotation } = visual.local ?? {};
  const turn = quaternionFromEulerDeg(rotation?.eulerDeg ?? [0, 0, 0]);
  return {
    position,
    shape: visual.geometry.shape,
    material: visual.material,
    /** Where an axis of the shape points to. */
    axis: (axis: [number, number, number]) => rotateByQuaternion(turn, axis),
  };
}

/** The 3D view relies on these properties of a scene. */
function expectSound({ visuals, materials }: DesignScene) {
  const names = visuals.map(({ id }) => id);
  expect(new Set(names).size).toBe(names.length);
  const known = new Set(materials.map(({ id }) => id));
  expect(visuals.filter(({ material }) => !known.has(material ?? ""))).toEqual([]);
  // JSON has null for what is no number
  expect(JSON.stringify(visuals.map(({ local, geometry }) => [local, geometry]))).not.toContain(
    "null",
  );
}

const board: PcbDesign = {
  ...head,
  kind: "pcb",
  board: { width: 40, height: 20 },
  rules: {
    layers: ["top"],
    minTraceWidth: 0.3,
    minClearance: 0.3,
    edgeClearance: 0.5,
    minViaDrill: 0.4,
    minAnnularRing: 0.2,
  },
  footprints: [
    {
      id: "key",
      pads: [{ id: "1", x: 3, y: 0, shape: "round", w: 2, h: 2, drill: 1 }],
      body: { w: 6, h: 4, height: 3, look: "button" },
    },
  ],
  components: [{ id: "s1", footprint: "key", x: 10, y: 10, rotation: 90 }],
  nets: [],
  traces: [
    {
      id: "t",
      layer: "top",
      width: 1,
      points: [
        [10, 13],
        [10, 13],
        [10, 5],
      ],
    },
  ],
  vias: [],
};

describe("pcb", () => {
  it("lays copper, pads and parts where the board has them", () => {
    const scene = pcbScene(board);
    expectSound(scene);
    // the repeated point has no copper of its own
    expect(ids(scene, "v_t_")).toEqual(["v_t_1"]);
    const trace = find(scene, "v_t_1");
    expect(trace.position[0]).toBeCloseTo(-0.1);
    expect(trace.position[2]).toBeCloseTo(-0.01);
    expect(Math.abs(trace.axis([1, 0, 0])[2])).toBeCloseTo(1);
    // a turned footprint moves its pad and swaps the sides of its body
    expect(ids(scene, "v_pad")).toEqual(["v_pad_s1_1_top"]);
    expect(find(scene, "v_pad_s1_1_top").position[2]).toBeCloseTo(0.03);
    expect(find(scene, "v_s1").shape).toEqual({ type: "box", size: [0.04, 0.03, 0.06] });
  });

  it("leaves out holes and caps and draws no curve in low graphics", () => {
    const scene = pcbScene(board, true);
    expect([...ids(scene, "v_hole"), ...ids(scene, "v_s1_cap")]).toEqual([]);
    expect(JSON.stringify(scene)).not.toContain("cylinder");
  });
});

const bridge: StructureDesign = {
  ...head,
  kind: "structure",
  materials: [{ id: "steel", E: 200, density: 7850, yield: 250 }],
  nodes: [
    { id: "a", x: 0, y: 0 },
    { id: "b", x: 20, y: 0 },
    { id: "top", x: 10, y: 6 },
  ],
  members: [
    { id: "tie", a: "a", b: "b", material: "steel", area: 900 },
    { id: "left", a: "a", b: "top", material: "steel", area: 9000 },
    { id: "right", a: "top", b: "b", material: "steel", area: 9000 },
  ],
  supports: [
    { node: "a", type: "pin" },
    { node: "b", type: "roller" },
  ],
  loads: [{ node: "top", fx: 0, fy: -5000 }],
};

it("shows by colour what every bar of a truss bears, and draws it bent", () => {
  const { report } = analyzeTruss(bridge);
  const plain = trussScene(bridge);
  const loaded = trussScene(bridge, false, { state: report });
  expectSound(plain);
  expectSound(loaded);
  expect(find(plain, "v_tie").material).toBe("m_steel");
  expect(find(loaded, "v_tie").material).toBe("tension");
  expect(find(loaded, "v_left").material).toBe("compression");
  // 20 m are drawn as 10, and the bar's long axis follows it
  expect(find(plain, "v_node_b").position).toEqual([5, 0.5, 0]);
  const [x, y] = find(plain, "v_right").axis([0, 1, 0]);
  expect(y / x).toBeCloseTo(-0.6);
  expect(find(loaded, "v_node_top").position[1]).toBeLessThan(
    find(plain, "v_node_top").position[1],
  );
  expect(find(loaded, "v_sup_b").position).toEqual(find(plain, "v_sup_b").position);

  // faces of two colours in one place would flicker
  const flat = trussScene(bridge, true, { state: report });
  const depths = ["v_tie", "v_left", "v_right"].map(id => {
    const { shape } = find(flat, id);
    return shape.type === "box" ? shape.size[2] / shape.size[1] : Number.NaN;
  });
  expect(depths[1]).toBeGreaterThan(depths[0]!);
  expect(depths[2]).toBe(depths[1]);
});

it("shows a bar of a truss that has bent downwards above the ground", () => {
  const lifted = { ...bridge, loads: [{ node: "top", fx: 0, fy: 5000 }] };
  const scene = trussScene(lifted, false, { state: analyzeTruss(lifted).report });
  const [, top] = find(scene, "ground").position;
  expect(find(scene, "v_tie_bend4").position[1]).toBeGreaterThan(top + 0.1);
});

it("draws a load no longer than the bars of a small truss", () => {
  const arrow = (scale: number) => {
    const nodes = bridge.nodes.map(node => ({ ...node, x: node.x * scale, y: node.y * scale }));
    return find(trussScene({ ...bridge, nodes }), "v_load_top").shape;
  };
  expect(arrow(1)).toMatchObject({ height: expect.closeTo(0.7) });
  // its longest bar has a metre
  expect(arrow(0.05)).toMatchObject({ height: expect.closeTo(0.6) });
});

const cups: ThermalDesign = {
  ...head,
  kind: "thermal",
  ambient: { temperature: 20 },
  materials: [
    { id: "iron", conductivity: 80, density: 7870, specificHeat: 450, color: [0.4, 0.4, 0.4] },
  ],
  bodies: [
    { id: "small", material: "iron", mass: 1, initial: 20, x: 0, y: 0 },
    { id: "constructor", material: "iron", mass: 8, initial: 80, x: 4, y: 0 },
  ],
  links: ["l1", "l2"].map(id => ({ id, a: "ambient", b: "small", area: 0.1, film: 10 })),
  heaters: ["on", "off"].map(id => ({ id, body: "small", power: 100 })),
};

it("sizes thermal bodies by their volume and colours what is warm and what heats", () => {
  const report = {
    temperatures: { small: 20 },
    heaters: { on: 100, off: 0 },
    scale: [20, 80] as const,
  };
  const scene = thermalScene(cups, false, report);
  expectSound(scene);
  const edge = (id: string) => {
    const { shape } = find(scene, id);
    return shape.type === "box" ? shape.size[0] : Number.NaN;
  };
  expect(edge("v_body_small")).toBeCloseTo(0.45);
  expect(edge("v_body_constructor")).toBeCloseTo(0.9);
  expect(edge("v_link_l2")).toBeGreaterThan(edge("v_link_l1"));
  const colour = (id: string) => scene.materials.find(material => material.id === id)?.baseColor;
  expect(colour("t_small")).toEqual([...colourRamp[0]!, 1]);
  expect(colour("t_constructor")).toEqual([0.4, 0.4, 0.4, 1]);
  const { v_heater_on, v_heater_off, ...bodies } = thermalColours(cups, report);
  expect(Object.keys(bodies)).toEqual(["v_body_small"]);
  expect(v_heater_on).not.toEqual(v_heater_off);
  expect(find(scene, "v_heater_on").material).not.toBe(find(scene, "v_heater_off").material);
});

const bench: OpticsDesign = {
  ...head,
  kind: "optics",
  bench: { width: 120, height: 60 },
  sources: [{ id: "s", type: "ray", x: 10, y: 30, angle: 0 }],
  blocks: [{ id: "slit", x: 60, y: 30, angle: 90, length: 20, gap: 4 }],
};

it("draws the light of a bench as bars and leaves the gap of a block open", () => {
  const rays = [
    {
      source: "s",
      points: [
        [10, 30],
        [60, 30],
        [60, 30],
        [60, 50],
      ],
      end: "lost",
    },
  ];
  const scene = opticsScene(bench, false, { kind: "optics", rays, hits: {}, marks: {} } as never);
  expectSound(scene);
  expect(ids(scene, "v_ray")).toEqual(["v_ray_0_1", "v_ray_0_3"]);
  // up on the bench is away from the viewer
  expect(find(scene, "v_ray_0_3").position[2]).toBeCloseTo(-0.1);
  expect(find(scene, "v_block_slit_b").position[2]).toBeCloseTo(-0.06);
  expect(find(scene, "v_block_slit_a").position[2]).toBeCloseTo(0.06);
});

const network: FluidDesign = {
  ...head,
  kind: "fluid",
  fluid: { density: 1000, viscosity: 100 },
  nodes: [
    { id: "high", x: 0, y: 0, z: 2 },
    { id: "under", x: 0, y: 0, z: 0 },
    { id: "out", x: 3, y: 1, z: 0 },
  ],
  pipes: [
    { id: "fall", a: "under", b: "high", length: 2, diameter: 5 },
    { id: "level", a: "under", b: "out", length: 4, diameter: 5 },
  ],
  tanks: [{ id: "t", node: "high", level: 0 }],
  outlets: [{ id: "o", node: "out" }],
};

it("keeps pipes between the same two nodes apart, whichever way they are laid", () => {
  const [fall, level] = network.pipes;
  const twins = [fall!, level!].map(pipe => ({ ...pipe, id: `${pipe.id}2`, a: pipe.b, b: pipe.a }));
  const design = { ...network, pipes: [...network.pipes, ...twins] };
  const scene = fluidScene(design, false, solvePipeNetwork(design).report);
  expectSound(scene);
  for (const [one, other] of [
    ["v_pipe_fall", "v_pipe_fall2"],
    ["v_pipe_level", "v_pipe_level2"],
    ["v_flow_level_a", "v_flow_level2_a"],
  ] as const) {
    const [[x1, , z1], [x2, , z2]] = [find(scene, one).position, find(scene, other).position];
    expect(Math.hypot(x1 - x2, z1 - z2)).toBeGreaterThan(0.1);
  }
});

it("points the chevrons of a pipe network downstream, in an upright pipe too", () => {
  const scene = fluidScene(network, false, solvePipeNetwork(network).report);
  expectSound(scene);
  expect(ids(scene, "v_water")).toEqual([]);
  // nothing drips before the run has shown that anything flows
  expect([ids(scene, "v_drop"), ids(fluidScene(network), "v_drop")]).toEqual([["v_drop_o"], []]);
  // an arm reaches from the chevron's point back along the pipe
  const back = (id: string) => find(scene, id).axis([0, 1, 0]);
  expect(back("v_flow_fall_a")[1]).toBeGreaterThan(0.8);
  const [[ax, , az], [bx, , bz]] = [back("v_flow_level_a"), back("v_flow_level_b")];
  expect(ax).toBeLessThan(0);
  expect((ax + bx) / (az + bz)).toBeCloseTo(-3);
  expectSound(fluidScene({ ...network, nodes: [], pipes: [] }, true));
});

const loop = (quantity: ControlDesign["plant"]["quantity"], value: number): ControlDesign => ({
  ...head,
  kind: "control",
  plant: { type: "first", quantity, gain: 1, tau: 5, rest: 20 },
  sensor: { sample: 0.1 },
  controller: { type: "p", kp: 1 },
  actuator: { min: 0, max: 100 },
  setpoint: [
    { t: 0, value: 20 },
    { t: 5, value },
  ],
});

it("marks where a controlled plant should go, and lets a heated one glow", () => {
  for (const quantity of ["temperature", "level", "position", "angle"] as const) {
    expectSound(controlScene(loop(quantity, 60)));
  }
  expect(find(controlScene(loop("level", 60)), "v_target").position[1]).toBeCloseTo(0.6);
  expect(find(controlScene(loop("angle", 90)), "v_target").axis([1, 0, 0])[1]).toBeCloseTo(1);
  const report = {
    kind: "control",
    time: 9,
    y: 65,
    r: 60,
    u: 100,
    measured: 65,
    error: -5,
  } as const;
  // 60 and a tenth of the way beyond it end the scale at 65
  const { v_plant: plant, v_heater: heater } = controlColours(loop("temperature", 60), report);
  expect(plant).toEqual(colourRamp.at(-1));
  expect(heater?.[0]).toBeCloseTo(0.95);
  expect(controlColours(loop("level", 60), report)).toEqual({});
});

it("light turns at the surface of a mirror, not inside it", () => {
  const mirror = { id: "m", x: 60, y: 40, angle: 0, length: 20 };
  const design: OpticsDesign = {
    ...head,
    kind: "optics",
    bench: { width: 120, height: 60 },
    sources: [{ id: "s", type: "ray", x: 40, y: 20, angle: 45 }],
    mirrors: [mirror],
  };
  const { position, shape } = find(
    opticsScene(design, false, lightOn(design).report),
    "v_mirror_m",
  );
  const depth = shape.type === "box" ? shape.size[2] : 0;
  // the light comes from the bench's lower part, which is at a larger z
  expect(position[2] + depth / 2).toBeCloseTo(-(mirror.y - 30) / 100, 9);
});
