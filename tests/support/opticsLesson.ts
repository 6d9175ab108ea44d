import { type DesignTask, designLesson } from "./designLesson.ts";

const lightLesson = (task: Omit<DesignTask<"optics">, "title">) =>
  designLesson("optics", { title: "An optical bench", ...task });

/** A submarine's deck hides a ship from the eye; one mirror stands where it doesn't help. */
export const periscopeLesson = () =>
  lightLesson({
    design: {
      bench: { width: 60, height: 40 },
      sources: [
        { id: "ship", nameKey: "ship", type: "beam", x: 5, y: 33, angle: 0, rays: 3, width: 3 },
      ],
      mirrors: [{ id: "old", x: 20, y: 33, angle: 90, length: 8 }],
      blocks: [{ id: "deck", nameKey: "deck", x: 25, y: 14, angle: 90, length: 27 }],
      screens: [{ id: "eye", nameKey: "eye", x: 55, y: 7, angle: 90, length: 8 }],
    },
    options: {
      operations: ["add_mirror", "rotate", "move", "delete"],
      mirrorLengths: [8],
      fixed: ["ship", "deck", "eye"],
      area: [8, 2, 52, 38],
      maxMirrors: 2,
    },
    challenges: [
      {
        id: "see",
        goals: [{ key: "hits:eye", op: "eq", value: 3 }],
        solution: {
          mirrors: [
            { id: "m1", x: 35, y: 33, angle: 135, length: 8 },
            { id: "m2", x: 35, y: 7, angle: 135, length: 8 },
          ],
        },
      },
    ],
    texts: { ship: "Ship", deck: "Deck", eye: "Eye" },
  });

const lens = { x: 40, y: 13, angle: 90, length: 12, focal: 10 } as const;

/** An eye that bends light too strongly, with a block of jelly before it that may be of two kinds. */
export const glassesLesson = () =>
  lightLesson({
    design: {
      bench: { width: 60, height: 26 },
      materials: [
        { id: "gel", nameKey: "gel", n: 1.1, color: [0.6, 0.85, 0.7] },
        { id: "glass", nameKey: "glass", n: 1.5, color: [0.55, 0.75, 0.95] },
      ],
      sources: [
        { id: "far", nameKey: "far", type: "beam", x: 4, y: 13, angle: 0, rays: 5, width: 8 },
      ],
      lenses: [{ id: "eye", nameKey: "eye", ...lens }],
      screens: [{ id: "retina", nameKey: "retina", x: 52, y: 13, angle: 90, length: 16 }],
      media: [{ id: "slab", material: "gel", shape: "rect", x: 14, y: 3, w: 6, h: 20, angle: 30 }],
    },
    options: {
      operations: ["add_lens", "focal", "material", "move"],
      focals: [55, -20, -55],
      lensLengths: [14],
      materials: ["gel", "glass"],
      fixed: ["far", "eye", "retina"],
    },
    challenges: [
      {
        id: "sharp",
        goals: [{ key: "spot_width:retina", op: "le", value: 0.1 }],
        solution: {
          lenses: [
            { id: "eye", nameKey: "eye", ...lens },
            { id: "l1", x: 35, y: 13, angle: 90, length: 14, focal: -55 },
          ],
        },
      },
    ],
    texts: {
      ...{ far: "Far lamp", eye: "Eye lens", retina: "Retina", gel: "Jelly", glass: "Glass" },
    },
  });
