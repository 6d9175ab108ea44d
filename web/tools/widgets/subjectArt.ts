import { type SvgAttributes, svgEl } from "../texts/svg.ts";

/**
 * One shape: its element, its attributes, and the words of the drawing vocabulary that the style
 * sheet knows: `k` ink outline, `a` stroke in the subject's colour, `t` thin, `w2` and `w3` wide,
 * `d` dashed, `fa` tinted, `s` solid ink, `w` surface, `hot`, `cold`, `water`.
 */
type Shape = readonly ["path" | "rect" | "circle", SvgAttributes, string?];

const path = (d: string, classes?: string): Shape =>
  classes === undefined ? ["path", { d }] : ["path", { d }, classes];
const rect = (
  x: number,
  y: number,
  width: number,
  height: number,
  rx: number,
  classes: string,
): Shape => ["rect", { x, y, width, height, rx }, classes];
const circle = (cx: number, cy: number, r: number, classes: string): Shape => [
  "circle",
  { cx, cy, r },
  classes,
];

/** A picture for the lessons of each subject, in a 120 × 80 box. */
const subjectArtTable: ReadonlyMap<string, readonly Shape[]> = new Map([
  [
    "mechanics",
    [
      path("M16 68L102 68L102 26Z", "fa"),
      path("M16 74L22 68M32 74L38 68M48 74L54 68M64 74L70 68M80 74L86 68M96 74L102 68", "k t"),
      path("M8 68H112", "k"),
      path("M16 68L102 26", "k"),
      path("M37.5 57.5A24 24 0 0 1 40 68", "k t"),
      path("M47 53.1L39 37L57 28.2L64.9 44.4Z", "hot k"),
      path("M52 41V62M47.5 57L52 62L56.5 57", "k"),
      circle(52, 41, 2, "s"),
      path("M69 24L89 14.2M81.5 13.2L89 14.2L85.6 21", "a"),
    ],
  ],
  [
    "mechanisms",
    [
      path("M14 68H106V74H14Z", "fa"),
      path("M14 68H106", "k"),
      path("M9 60A25 25 0 0 1 59 60", "k t d"),
      path("M66 28C58 12 40 14 34 24M40 20L34 24L33 17", "a t"),
      path("M34 60L44 37", "a w3"),
      path("M44 37L84 20", "k w3"),
      path("M84 20L90 60", "a w3"),
      path("M28 68L34 60L40 68M84 68L90 60L96 68", "k"),
      circle(34, 60, 4, "w k"),
      circle(44, 37, 4, "w k"),
      circle(84, 20, 4, "w k"),
      circle(90, 60, 4, "w k"),
    ],
  ],
  [
    "circuits",
    [
      rect(4, 4, 112, 72, 8, "fa"),
      path("M22 34V18H42M70 18H98V31M98 51V66H22V44", "k"),
      path(
        "M84 29L79.5 25.5M82 41H76M84 53L79.5 56.5M112 29L114 27M113 41H116M112 53L114 55",
        "a t",
      ),
      path("M12 34H32M16.5 44H27.5", "k w2"),
      rect(42, 11, 28, 14, 2, "w k"),
      circle(98, 41, 10, "hot k"),
      path("M91 34L105 48M105 34L91 48", "k t"),
      path("M68 66H52M59 59.5L52 66L59 72.5", "a"),
    ],
  ],
  [
    "logic",
    [
      path("M26 28H44M26 52H44M80 40H93", "k"),
      path("M44 18H58A22 22 0 0 1 58 62H44Z", "fa k"),
      rect(6, 20, 20, 16, 8, "w k"),
      rect(6, 44, 20, 16, 8, "w k"),
      circle(18, 28, 4.5, "s"),
      circle(18, 52, 4.5, "s"),
      circle(100, 40, 7, "hot k"),
      path("M100 28V23M100 52V57M109 31L112.5 27.5M109 49L112.5 52.5", "a"),
    ],
  ],
  [
    "pcb",
    [
      rect(12, 9, 96, 62, 7, "fa k"),
      path("M46 33H34L26 25M46 47H36L26 57M74 33H84L94 23M74 47H86L94 55", "a"),
      path("M46 40H18M74 40H102M60 26V16M60 54V64", "a t"),
      rect(46, 26, 28, 28, 3, "s"),
      circle(52, 32, 2, "w"),
      path("M41 30H46M41 36H46M41 44H46M41 50H46M74 30H79M74 36H79M74 44H79M74 50H79", "k t"),
      circle(24, 23, 5, "w k"),
      circle(24, 59, 5, "w k"),
      circle(96, 21, 5, "w k"),
      circle(96, 57, 5, "w k"),
    ],
  ],
  [
    "structures",
    [
      path("M4 74C16 70 24 78 36 74S56 70 68 74S88 78 100 74S112 72 116 74V80H4Z", "water"),
      path("M4 70H26M94 70H116", "k"),
      path("M18 58H102V53H18Z", "fa"),
      path("M18 58H102L81 30H39ZM39 30L60 58L81 30", "a w2"),
      path("M18 60L11 70H25ZM102 60L95 70H109Z", "s"),
      path("M60 6V24M54 17.5L60 24L66 17.5", "k"),
      circle(39, 30, 4, "w k"),
      circle(81, 30, 4, "w k"),
      circle(60, 58, 4, "w k"),
    ],
  ],
  [
    "automation",
    [
      path("M29 60V74M20 74H38", "k w2"),
      rect(16, 6, 26, 54, 8, "fa k"),
      circle(29, 17, 6, "hot k"),
      circle(29, 33, 6, "w k"),
      circle(29, 49, 6, "w k"),
      rect(70, 10, 38, 22, 8, "w k"),
      rect(70, 48, 38, 22, 8, "w k"),
      circle(80, 21, 4, "hot k"),
      path("M88 21H100M88 59H100", "k t"),
      circle(80, 59, 4, "water k"),
      path("M82 34V45M77.5 40.5L82 45L86.5 40.5", "a"),
      path("M98 46V35M93.5 39.5L98 35L102.5 39.5", "a"),
      path("M48 40H62", "k t d"),
    ],
  ],
  [
    "robotics",
    [
      path("M10 68C34 68 70 74 98 60", "k t d"),
      path("M98 60V18", "k"),
      path("M98 18L114 25L98 32Z", "a fa"),
      path("M72 34C75 38 75 42 72 46M78 30C83 37 83 43 78 50", "a t"),
      path("M34 28V18", "k"),
      circle(34, 15, 3, "hot k"),
      rect(20, 28, 46, 24, 6, "fa k"),
      circle(31, 55, 7, "s"),
      circle(55, 55, 7, "s"),
      path("M30 40H54M48 34L54 40L48 46", "a"),
    ],
  ],
  [
    "thermal",
    [
      path("M4 66H116", "k"),
      rect(42, 44, 36, 10, 0, "w k"),
      path("M93 34V16", "k w3"),
      circle(93, 28, 4, "cold k"),
      rect(12, 34, 30, 30, 4, "hot k"),
      rect(78, 34, 30, 30, 4, "cold k"),
      path("M52 28L58 34L52 40M62 28L68 34L62 40", "a"),
      path("M19 27C16 22 22 19 19 13M27 27C24 22 30 19 27 13M35 27C32 22 38 19 35 13", "k t"),
    ],
  ],
  [
    "optics",
    [
      path("M6 40H114", "k t d"),
      rect(99, 14, 6, 52, 2, "fa k"),
      path("M8 22H52L102 40M8 40H102M8 58H52L102 40", "a"),
      path("M52 10C62 28 62 52 52 70C42 52 42 28 52 10Z", "fa k"),
      circle(102, 40, 4, "s"),
    ],
  ],
  [
    "fluids",
    [
      path("M14 28H54V66H14Z", "water"),
      path("M20 38C25 35 29 41 34 38S43 35 48 38M20 50C25 47 29 53 34 50S43 47 48 50", "k t"),
      path("M14 14V66H54V14", "k"),
      path("M14 28H54", "k t"),
      path("M54 58H92V34", "a w3"),
      path("M62 49H78M72.5 44L78 49L72.5 54", "k"),
      circle(92, 22, 12, "w k"),
      path("M92 22L98 16", "k w2"),
    ],
  ],
  [
    "control",
    [
      path("M16 10V66H110", "k t"),
      path("M16 26H108V38H16Z", "fa"),
      path("M16 32H108", "k t d"),
      path("M36 63V69M56 63V69M76 63V69M96 63V69M13 50H19", "k t"),
      path("M16 66C27 66 31 17 45 17C58 17 58 40 70 38C80 36.5 82 32 108 32", "a w2"),
      path("M100 60V44M95 49L100 44L105 49", "k"),
    ],
  ],
]);

/** The picture of a subject, for beside its name; none for a subject without one. */
export function subjectArt(subject: string): SVGSVGElement | undefined {
  const shapes = subjectArtTable.get(subject);
  if (!shapes) return undefined;
  const art = svgEl("svg", {
    viewBox: "0 0 120 80",
    class: `art art-${subject}`,
    "aria-hidden": "true",
    focusable: "false",
  });
  for (const [tag, attributes, classes] of shapes) {
    svgEl(tag, classes ? { ...attributes, class: classes } : attributes, art);
  }
  return art;
}
