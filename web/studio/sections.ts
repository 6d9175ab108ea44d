import { isStudioKey } from "../i18n/studioTexts.ts";
import type { StudioSection } from "./model/issues.ts";
import type { LessonKind } from "./model/kinds.ts";

/** The author's way through a lesson. */
export const sectionGroups = ["build", "teach", "share"] as const;
export type SectionGroup = (typeof sectionGroups)[number];
type Path = Readonly<Record<SectionGroup, readonly StudioSection[]>>;

const share = ["info", "export"] as const;
const electrical: Path = {
  build: ["board", "parts", "experiment"],
  teach: ["goals", "challenges", "examples", "tasks", "notes"],
  share,
};
const mechanical: Path = {
  build: ["setup", "experiment"],
  teach: ["goals", "tasks", "notes"],
  share,
};
const designed: Path = {
  build: ["design", "experiment"],
  teach: ["goals", "editor", "tasks", "notes"],
  share,
};

const paths: ReadonlyMap<LessonKind, Path> = new Map<LessonKind, Path>([
  ["electrical", electrical],
  ["mechanical", mechanical],
]);

/** Lessons work without them. */
export const optionalSections: ReadonlySet<StudioSection> = new Set<StudioSection>([
  "challenges",
  "examples",
  "editor",
  "tasks",
  "notes",
]);

export const sectionsOfGroup = (kind: LessonKind, group: SectionGroup) =>
  (paths.get(kind) ?? designed)[group];

export const sectionsOfKind = (kind: LessonKind): StudioSection[] =>
  sectionGroups.flatMap(group => sectionsOfGroup(kind, group));

export const firstSection = (kind: LessonKind): StudioSection => sectionsOfKind(kind)[0]!;

/** How the texts of a kind's own sections are called: `sec_pexperiment`, `expReference_th`. */
const kindTexts: ReadonlyMap<LessonKind, { design: string; letter?: string; suffix?: string }> =
  new Map([
    ["program", { design: "sec_program", letter: "p", suffix: "p" }],
    ["robot", { design: "sec_robot", letter: "r", suffix: "r" }],
    ["pcb", { design: "sec_pcb", letter: "b", suffix: "b" }],
    ["kinematics", { design: "sec_kin", letter: "k" }],
    ["logic", { design: "sec_logic", letter: "l" }],
    ["thermal", { design: "sec_th", letter: "d", suffix: "th" }],
    ["optics", { design: "sec_op", letter: "d", suffix: "op" }],
    ["fluid", { design: "sec_fl", letter: "d", suffix: "fl" }],
    ["control", { design: "sec_ct", letter: "d", suffix: "ct" }],
    ["structure", { design: "sec_design", letter: "d" }],
  ] as const);

/** The key of the section's name in lessons of the kind. */
export function sectionKey(kind: LessonKind, section: StudioSection): string {
  if (section === "info") return "sec_about";
  const texts = kindTexts.get(kind);
  if (section === "design" && texts) return texts.design;
  const own = `sec_${texts?.letter ?? ""}${section}`;
  return isStudioKey(own) ? own : `sec_${section}`;
}

/** The key of what learners may be allowed to do in their builder: `kop_move`. */
export function operationKey(kind: LessonKind, operation: string): string {
  const { suffix, letter } = kindTexts.get(kind) ?? {};
  const own = `${suffix ?? letter}op_${operation}`;
  return isStudioKey(own) ? own : `op_${operation}`;
}

/** The key in the kind's own words where it has them: `eIntro_p` for `eIntro`. */
export function keyOfKind(kind: LessonKind, key: string): string {
  const suffix = kindTexts.get(kind)?.suffix;
  const own = `${key}_${suffix}`;
  return suffix && isStudioKey(own) ? own : key;
}
