import { designLesson } from "./designLesson.ts";

/** A chip that nothing cools yet, beside a block of metal that stands in the air. */
export const chipLesson = () =>
  designLesson("thermal", {
    title: "A heat network",
    seconds: 600,
    speed: 300,
    design: {
      ambient: { temperature: 25 },
      materials: [
        {
          id: "metal",
          nameKey: "metal",
          ...{ conductivity: 200, density: 2700, specificHeat: 900, color: [0.7, 0.73, 0.78] },
        },
        {
          id: "gel",
          nameKey: "gel",
          ...{ conductivity: 0.6, density: 1000, specificHeat: 4186, color: [0.3, 0.55, 0.85] },
        },
      ],
      bodies: [
        { id: "chip", nameKey: "chip", material: "metal", mass: 0.2, initial: 25, x: 0, y: 0 },
        { id: "block", nameKey: "block", material: "metal", mass: 1, initial: 25, x: 5, y: 0 },
      ],
      links: [{ id: "air", a: "block", b: "ambient", area: 0.1, film: 10 }],
      heaters: [{ id: "work", body: "chip", power: 60 }],
      sensors: [{ id: "probe", body: "block", threshold: 80 }],
    },
    options: {
      operations: ["link", "delete", "layers", "film", "sensor", "move", "power"],
      materials: ["gel", "metal"],
      thicknesses: [20, 1],
      areas: [0.01],
      films: [10, 60],
      powers: [60, 2000],
      lockedLinks: ["air"],
      maxLinks: 3,
      maxLayers: 2,
    },
    challenges: [
      {
        id: "find",
        goals: [{ key: "reading:probe", op: "ge", value: 200 }],
        solution: { sensors: [{ id: "probe", body: "chip", threshold: 80 }] },
      },
      {
        id: "cool",
        goals: [{ key: "temperature:chip", op: "le", value: 80 }],
        solution: {
          links: [
            { id: "air", a: "block", b: "ambient", area: 0.1, film: 10 },
            {
              ...{ id: "l1", a: "chip", b: "block", area: 0.01 },
              layers: [{ material: "gel", thickness: 1 }],
            },
          ],
        },
      },
    ],
    texts: { chip: "Computer chip", block: "Metal block", metal: "Metal", gel: "Gel" },
  });
