import {
  choice,
  closed,
  constant,
  documentSchema,
  integer,
  listOf,
  mapOf,
  number,
  oneOf,
  ref,
  setOf,
  shared,
} from "../documents/common.ts";
import type { Vector3 } from "../protocol/math.ts";
import {
  builderTaskDefinitions,
  type CircuitBuilderTask,
  type LabelledValue,
  type LogicBuilderTask,
  type MechanismBuilderTask,
} from "./builderTasks.ts";
import { type DesignEditorTask, designEditorDefinitions } from "./designEditor.ts";
import { expressionDefinition, type LessonExpression } from "./lessonExpression.ts";

/** The lesson screen around an experiment; a lesson has at most one build task. */
export interface LessonDocument {
  schemaVersion: "0.1";
  summaryKey?: string;
  goals?: TextItem[];
  steps?: { titleKey: string; textKey: string }[];
  /** By parameter. A parameter without an entry gets a slider. */
  controls?: Record<string, LessonControl>;
  derived?: { id: string; expr: LessonExpression }[];
  explanations?: Explanation[];
  tools?: StageTool[];
  builder?: CircuitBuilderTask;
  mechanismBuilder?: MechanismBuilderTask;
  logicBuilder?: LogicBuilderTask;
  designEditor?: DesignEditorTask;
  teacher?: TeacherNotes;
  playback?: { speed: PlaybackSpeed };
}

export interface TextItem {
  textKey: string;
}

export type LessonControl =
  | { type: "slider" | "number"; hintKey?: string; presets?: LabelledValue[] }
  | {
      type: "switch";
      offValue: number;
      onValue: number;
      offLabelKey?: string;
      onLabelKey?: string;
      hintKey?: string;
    }
  | { type: "choice"; options: LabelledValue[]; hintKey?: string };

export type RunPhase = "setup" | "running" | "finished";

export interface Explanation {
  id: string;
  /** All when absent. */
  phases?: RunPhase[];
  when?: LessonExpression;
  textKey: string;
  /** The numbers that fill the text's placeholders; 3 digits when absent. */
  values?: Record<string, { expr: LessonExpression; digits?: number }>;
}

export type StageTool = RotateHandle | SlideStart;

/** Turns a static body about the Z axis, bound to a parameter. */
export interface RotateHandle {
  type: "rotate-handle";
  body: string;
  parameter: string;
  axis: "z";
  /** In the body's own frame, metres. */
  handle: Vector3;
  hintKey?: string;
}

/** Drags a dynamic body's starting point along its parent's X axis, in metres. */
export interface SlideStart {
  type: "slide-start";
  body: string;
  min: number;
  max: number;
  hintKey?: string;
}

export interface TeacherNotes {
  /** The knowledge that the lesson builds on. */
  knowledge?: TextItem;
  hints?: TextItem[];
  /** The effects that the lesson's model leaves out. */
  limits?: TextItem;
}

/** Simulated seconds per real second. */
const playbackSpeeds = [0.25, 0.5, 1, 2, 10, 60, 300] as const;
export type PlaybackSpeed = (typeof playbackSpeeds)[number];

const { id, localeKey, vec3 } = shared;
const key = ref("localeKey");
const textItem = closed({ textKey: key });
const hint = { hintKey: key };

export const lessonSchema = documentSchema(
  "vornpack/0.2/lesson",
  "VORNALIS lesson document v0.1 (format 0.2 extension)",
  closed(
    { schemaVersion: constant("0.1") },
    {
      summaryKey: key,
      goals: listOf(textItem, 0, 8),
      steps: listOf(closed({ titleKey: key, textKey: key }), 0, 12),
      controls: mapOf(ref("control")),
      derived: listOf(closed({ id: ref("id"), expr: ref("expr") }), 0, 32),
      explanations: listOf(ref("explanation"), 0, 24),
      tools: listOf(oneOf(ref("toolRotateHandle"), ref("toolSlideStart")), 0, 4),
      builder: ref("builder"),
      mechanismBuilder: ref("mechanismBuilder"),
      logicBuilder: ref("logicBuilder"),
      designEditor: ref("designEditor"),
      teacher: {
        ...(closed(
          {},
          { knowledge: textItem, hints: listOf(textItem, 1, 6), limits: textItem },
        ) as object),
        minProperties: 1,
      },
      playback: closed({ speed: choice(...playbackSpeeds) }),
    },
  ),
  {
    id,
    localeKey,
    vec3,
    option: closed({ labelKey: key, value: number }),
    control: oneOf(
      closed(
        { type: choice("slider", "number") },
        { ...hint, presets: listOf(ref("option"), 0, 8) },
      ),
      closed(
        { type: constant("switch"), offValue: number, onValue: number },
        { offLabelKey: key, onLabelKey: key, ...hint },
      ),
      closed({ type: constant("choice"), options: listOf(ref("option"), 2, 12) }, hint),
    ),
    expr: expressionDefinition,
    explanation: closed(
      { id: ref("id"), textKey: key },
      {
        phases: setOf(choice("setup", "running", "finished"), 1, 3),
        when: ref("expr"),
        values: mapOf(closed({ expr: ref("expr") }, { digits: integer(0, 6) })),
      },
    ),
    toolRotateHandle: closed(
      {
        type: constant("rotate-handle"),
        body: ref("id"),
        parameter: ref("id"),
        axis: constant("z"),
        handle: ref("vec3"),
      },
      hint,
    ),
    toolSlideStart: closed(
      { type: constant("slide-start"), body: ref("id"), min: number, max: number },
      hint,
    ),
    ...builderTaskDefinitions,
    ...designEditorDefinitions,
  },
);
