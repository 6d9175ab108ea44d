import type { DesignDocument, DesignKind } from "../../../../core/src/designs/kinds.ts";
import type { ConditionBlockKind } from "../../../../core/src/engines/automation/document.ts";
import type { CopperLayer } from "../../../../core/src/engines/pcb-design/document.ts";
import type { SupportType } from "../../../../core/src/engines/structures/document.ts";
import type { DesignGoal } from "../../../../core/src/lesson/designEditor.ts";
import type { BilingualText } from "../bilingual.ts";
import type { OwnIds } from "../builtLesson.ts";
import type { CaseTolerance, DraftCase, ValueSetting } from "../draft.ts";
import { designProfile } from "./profiles.ts";

/** A lesson about one engineering design, whatever its kind. */
export interface DesignLesson {
  kind: DesignKind;
  title: BilingualText;
  objective: BilingualText;
  reference: BilingualText;
  /** The lesson's own design, with plain numbers. */
  design: DesignDocument;
  params: DesignParam[];
  /**
   * The parameters that an opened pack's notes use, for the time when learners can't set them any
   * more.
   */
  noteParams?: DesignParam[];
  ownIds?: OwnIds;
  measures: DesignMeasure[];
  cases: DraftCase[];
  tolerance: CaseTolerance;
  editor: DesignEditorSettings;
  /** The names of the things in the designs, by their name keys. */
  names?: Record<string, BilingualText>;
  /** Seconds; absent where a run only computes one answer. */
  run?: number;
  /** Simulated seconds per second. */
  playback?: number;
}

/** One number of a design: a kind of object, which of them, and its member. */
export interface DesignTarget {
  obj: string;
  /** Empty for what a design has once; the position in a list whose entries have no ids. */
  id: string;
  field: string;
}

/** How learners set one number. Only opened packs have switches, with their two options. */
export interface DesignParam extends ValueSetting {
  target: DesignTarget;
  /** Only where an opened pack has another than the one that follows from the target. */
  id?: string;
  /** Only where an opened pack has it set other numbers than the target's, or compute them. */
  ties?: DesignTies;
}

/** Numbers of the design that follow one value. */
export interface DesignTies {
  unit: string;
  value: number;
  numbers: TiedNumber[];
}

/** Holds value × scale + offset, unless the author has changed it since. */
export interface TiedNumber {
  /** The way to the number through members and entries, which go by their ids: `nodes/top/y`. */
  way: string;
  scale?: number;
  offset?: number;
}

export interface DesignMeasure {
  /** The engine's name of the value, "mass" or "force:bar1". */
  key: string;
  label: BilingualText;
  /** Only where an opened pack has another than the one that follows from the key. */
  id?: string;
}

/** The learner's editor. What it offers depends on the kind, so most of it is optional. */
export interface DesignEditorSettings {
  on: boolean;
  operations: string[];
  /** mm² */
  areas: number[];
  /** Newton. */
  loads: { fx: number; fy: number }[];
  supportTypes: SupportType[];
  fixedNodes: string[];
  /** The choices of the kinds whose options are lists of values. */
  opts?: Record<string, unknown>;
  /** Options of an opened pack for which the Studio has no field. */
  keep?: Record<string, unknown>;
  /** Null when learners start from the lesson's design. */
  start: DesignDocument | null;
  challenges: DesignChallengeDraft[];
  traceWidths?: number[];
  layers?: CopperLayer[];
  via?: { drill: number; diameter: number };
  locked?: string[];
  blocks?: ConditionBlockKind[];
  fixedStates?: string[];
  lockedTransitions?: string[];
  programOps?: string[];
  offers?: RobotOffers;
  /** Limits that an opened pack sets to a robot's program, for which the Studio has no field. */
  programLimits?: Record<string, unknown>;
}

/** Whole parts of a robot among which learners choose. */
export interface RobotOffers {
  chassis: object[];
  wheels: object[];
  motors: object[];
  batteries: object[];
  sensors: object[];
}

export interface DesignChallengeDraft {
  id: string;
  title: BilingualText;
  text: BilingualText;
  hint: BilingualText;
  goals: DesignGoal[];
  /** The author's way to meet the goals, as a whole design. */
  solution: DesignDocument;
}

export function newDesignLesson(kind: DesignKind): DesignLesson {
  const { template, names, measures, settings, run, playback } = designProfile(kind);
  return {
    kind,
    title: {},
    objective: {},
    reference: {},
    design: template(),
    params: [],
    measures: measures.map(key => ({ key, label: {} })),
    cases: [],
    tolerance: { rel: 1e-6, abs: 1e-6 },
    editor: {
      on: false,
      areas: [],
      loads: [],
      supportTypes: [],
      fixedNodes: [],
      start: null,
      challenges: [],
      ...structuredClone(settings),
    },
    ...(names ? { names: structuredClone(names) } : {}),
    ...(run ? { run: run.first } : {}),
    ...(playback === undefined ? {} : { playback }),
  };
}
