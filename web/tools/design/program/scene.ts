import type { VisualShape } from "../../../../core/src/documents/scene.ts";
import type {
  ProgramDesign,
  ProgramInput,
  ProgramOutput,
} from "../../../../core/src/engines/automation/document.ts";
import type { Vector3 } from "../../../../core/src/protocol/math.ts";
import {
  box,
  cylinder,
  type DesignScene,
  designScene,
  frontView,
  mainView,
  simplified,
  solid,
  surface,
} from "../../stage/scenes.ts";

const materials = [
  surface("panel", [0.86, 0.88, 0.91], 0.1, 0.8),
  surface("frame", [0.3, 0.33, 0.38], 0.4, 0.5),
  surface("button", [0.85, 0.2, 0.18], 0.2, 0.5),
  surface("switch", [0.2, 0.22, 0.25], 0.2, 0.5),
  surface("sensor", [0.15, 0.45, 0.8], 0.2, 0.5),
];

const amber = [0.95, 0.75, 0.2] as const;

interface Fitting {
  shape: VisualShape;
  /** Turned so that its round face looks forward. */
  facing?: boolean;
}

/**
 * A control panel with an indicator for each output above a control for each input, each with a sign
 * that names it. An indicator lights up while the signal "output:<id>" is 1.
 */
export function programPanelScene(
  design: ProgramDesign,
  low: boolean,
  textOf: (key: string) => string,
): DesignScene {
  const { inputs = [], outputs } = design;
  const width = Math.max(outputs.length, inputs.length, 2) * 0.5 + 0.4;

  const column = (slot: number) => -width / 2 + 0.45 + 0.5 * slot;
  const fitted = (
    id: string,
    material: string,
    { shape, facing }: Fitting,
    slot: number,
    y: number,
  ) => {
    const place: Vector3 = [column(slot), y, 0.05];
    return solid(id, material, simplified(shape, low), place, [facing ? 90 : 0, 0, 0]);
  };

  const signs = [
    ...outputs.map(({ id, nameKey }, i) => ({ id, nameKey, x: column(i), y: 0.64 })),
    ...inputs.map(({ id, nameKey }, i) => ({ id, nameKey, x: column(i), y: 0.15 })),
  ];

  return designScene({
    materials: [
      ...materials,
      ...signs.map(({ id, nameKey }) => ({
        ...surface(`name_${id}`, [1, 1, 1], 0, 0.9),
        text: nameKey === undefined ? id : textOf(nameKey),
      })),
      ...outputs.flatMap(({ id, color: [r, g, b] = amber }) => [
        surface(`on_${id}`, [r, g, b], 0.1, 0.3),
        surface(`off_${id}`, [r * 0.28, g * 0.28, b * 0.28], 0.1, 0.5),
      ]),
    ],
    visuals: [
      solid("panel", "panel", box(width, 1.2, 0.08), [0, 0.6, -0.05]),
      // it is a little wider, or its ends and the panel's would be one surface and flicker
      solid("base", "frame", box(width + 0.01, 0.04, 0.6), [0, 0.02, 0.2]),
      ...outputs.map((output, i) => ({
        ...fitted(`v_out_${output.id}`, `off_${output.id}`, indicator(output), i, 0.85),
        logic: { signal: `output:${output.id}`, on: `on_${output.id}` },
      })),
      ...inputs.map((input, i) =>
        fitted(`v_in_${input.id}`, controlMaterials[input.type], control(input), i, 0.3),
      ),
      ...signs.map(({ id, x, y }) =>
        solid(`v_name_${id}`, `name_${id}`, box(0.45, 0.09, 0.01), [x, y, 0]),
      ),
    ],
    views: [
      mainView([0.3, 1.1, 2.2 + 0.4 * width], [0, 0.55, 0]),
      frontView([0, 0.6], 0.6 * width + 0.3),
    ],
  });
}

function indicator({ type, look = type === "bool" ? "lamp" : "gauge" }: ProgramOutput): Fitting {
  if (look === "lamp") return { shape: { type: "sphere", radius: 0.13 } };
  if (look === "buzzer") return { shape: cylinder(0.13, 0.1), facing: true };
  return { shape: box(0.28, 0.28, 0.08) };
}

const controlMaterials = { number: "sensor", bool: "switch", event: "button" } as const;

function control({ type }: ProgramInput): Fitting {
  if (type === "number") return { shape: box(0.22, 0.16, 0.12) };
  return { shape: cylinder(0.08, 0.08), facing: true };
}
