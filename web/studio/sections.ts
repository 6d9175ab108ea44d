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

/** What a kind's lessons consist of, and how the texts of its own sections are called. */
interface KindSections {
  path: Path;
  /** The name of its design: `sec_program`. */
  design?: string;
  /** In `sec_pexperiment`. */
  letter?: string;
  /** In `expReference_th`. */
  suffix?: string;
}

const kindSections: Readonly<Record<LessonKind, KindSections>> = {
  electrical: { path: electrical },
  mechanical: { path: mechanical },
  structure: { path: designed, design: "sec_design", letter: "d" },
  program: { path: designed, design: "sec_program", letter: "p", suffix: "p" },
  robot: { path: designed, design: "sec_robot", letter: "r", suffix: "r" },
  pcb: { path: designed, design: "sec_pcb", letter: "b", suffix: "b" },
  kinematics: { path: designed, design: "sec_kin", letter: "k" },
  logic: { path: designed, design: "sec_logic", letter: "l" },
  thermal: { path: designed, design: "sec_th", letter: "d", suffix: "th" },
  optics: { path: designed, design: "sec_op", letter: "d", suffix: "op" },
  fluid: { path: designed, design: "sec_fl", letter: "d", suffix: "fl" },
  control: { path: designed, design: "sec_ct", letter: "d", suffix: "ct" },
};

/** Lessons work without them. */
export const optionalSections: ReadonlySet<StudioSection> = new Set<StudioSection>([
  "challenges",
  "examples",
  "editor",
  "tasks",
  "notes",
]);

export const sectionsOfGroup = (kind: LessonKind, group: SectionGroup) =>
  kindSections[kind].path[group];

export const sectionsOfKind = (kind: LessonKind): StudioSection[] =>
  sectionGroups.flatMap(group => sectionsOfGroup(kind, group));

export const firstSection = (kind: LessonKind): StudioSection => sectionsOfKind(kind)[0]!;

/** The key of the section's name in lessons of the kind. */
export function sectionKey(kind: LessonKind, section: StudioSection): string {
  if (section === "info") return "sec_about";
  const { design, letter = "" } = kindSections[kind];
  if (section === "design" && design) return design;
  const own = `sec_${letter}${section}`;
  return isStudioKey(own) ? own : `sec_${section}`;
}

/** The key of what learners may be allowed to do in their builder: `kop_move`. */
export function operationKey(kind: LessonKind, operation: string): string {
  const { letter = "", suffix = letter } = kindSections[kind];
  const own = `${suffix}op_${operation}`;
  return isStudioKey(own) ? own : `op_${operation}`;
}

/** The key in the kind's own words where it has them: `eIntro_p` for `eIntro`. */
export function keyOfKind(kind: LessonKind, key: string): string {
  const { suffix } = kindSections[kind];
  const own = `${key}_${suffix}`;
  return suffix && isStudioKey(own) ? own : key;
}
