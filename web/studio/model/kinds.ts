import type { DesignKind } from "../../../core/src/designs/kinds.ts";
import type {
  ExperimentDeterminism,
  ExperimentDocument,
} from "../../../core/src/documents/experiment.ts";
import type { PackManifest } from "../../../core/src/documents/manifest.ts";
import type { SceneDocument } from "../../../core/src/documents/scene.ts";
import type { LessonDocument } from "../../../core/src/lesson/lesson.ts";
import type { LessonPack } from "../../../core/src/lesson/pack.ts";
import type { JsonSchema } from "../../../core/src/protocol/platform.ts";
import type { LessonLanguage } from "./bilingual.ts";
import type { DraftCheck } from "./check.ts";
import { circuitLessons } from "./circuit/kind.ts";
import { designLessons } from "./design/kind.ts";
import { blankDraft, type StudioDraft } from "./draft.ts";
import type { IssuePlace, IssueValues, StudioSection } from "./issues.ts";
import type { LocaleCollector } from "./localeCollector.ts";
import { logicLessons } from "./logic/kind.ts";
import { mechanismLessons } from "./mechanism/kind.ts";
import type { OpenedPack } from "./openedPack.ts";
import { slopeLessons } from "./slope/kind.ts";
import type { LessonSubject } from "./subject.ts";

export type LessonKind = "electrical" | "mechanical" | "kinematics" | "logic" | DesignKind;

/** All that the Studio needs to know of one kind of lesson. Nothing else names a kind. */
export interface LessonKindModel {
  readonly kind: LessonKind;
  readonly engine: string;
  readonly domain: PackManifest["domain"];
  /** The Studio text that names the kind. */
  readonly labelKey: string;
  readonly determinism: ExperimentDeterminism;
  /** Where the author makes what the lesson is about. */
  readonly section: StudioSection;
  /** What sets a new draft of the kind apart from a blank one. */
  create(): Partial<StudioDraft>;
  /** The least that the kind's member of a stored draft must be for the Studio to work with it. */
  readonly stored: { readonly member: keyof StudioDraft; readonly schema: JsonSchema };
  /** The lesson's adjustable values, measurements and cases; null while there is no experiment. */
  subject(draft: StudioDraft): LessonSubject | null;
  /** The pack's documents; null while there is no experiment. Faults are reported, never thrown. */
  compile(draft: StudioDraft, lesson: LessonCompiler): CompiledKind | null;
  /** Tests what compiling doesn't: limits of typed values, and runs of what the author built. */
  check?(draft: StudioDraft, check: DraftCheck): void;
  /**
   * The members that the pack's documents give a draft, or null when they say more than it can; the
   * pack's experiment is then kept as it is.
   */
  open(pack: OpenedPack): Partial<StudioDraft> | null;
  /** Members that its documents may leave out, with what they then are. */
  readonly usual?: Readonly<Record<string, unknown>>;
  /**
   * A task that learners do apart from the experiment. It can be edited even where the experiment
   * is kept as an opened pack had it.
   */
  readonly besides?: {
    open(pack: OpenedPack): Partial<StudioDraft>;
    compile(draft: StudioDraft, lesson: LessonCompiler): Pick<CompiledKind, "lesson" | "features">;
  };
  /**
   * What in a draft a scene made for it depends on. An opened pack keeps its own scene until this
   * changes. A kind without it always has the scene that the Studio makes.
   */
  shows?(draft: StudioDraft): unknown;
  /** Runs last so long that their messages aren't validated. */
  readonly longRuns?: boolean;
}

/** What compiling a draft hands to its kind. */
export interface LessonCompiler {
  readonly texts: LocaleCollector;
  readonly determinism: ExperimentDeterminism;
  /** What the draft's engine can do; nothing when it isn't there. */
  readonly engineFeatures: readonly string[];
  report(code: string, where: IssuePlace, vars?: IssueValues): void;
}

export interface CompiledKind {
  /** What the engine reads, beside the scene. */
  readonly documents: Partial<Pick<LessonPack, "circuit" | "mechanism" | "logic" | "design">>;
  readonly scene: SceneDocument | null;
  readonly experiment: ExperimentDocument;
  /** The kind's members of the lesson document; what is empty is left out. */
  readonly lesson: Omit<Partial<LessonDocument>, "schemaVersion">;
  /** What the engine must be able to do, in any order. */
  readonly features: readonly string[];
}

const models: readonly LessonKindModel[] = [
  ...circuitLessons,
  ...slopeLessons,
  ...designLessons,
  ...mechanismLessons,
  ...logicLessons,
];

/** The kinds by the engine that runs them, in the order in which authors choose among them. */
export const lessonKinds: ReadonlyMap<string, LessonKindModel> = new Map(
  models.map(model => [model.engine, model]),
);

/** The kind of a draft; one with an unknown engine is treated as a circuit lesson. */
export function kindOf({ engine }: Pick<StudioDraft, "engine">): LessonKindModel {
  return lessonKinds.get(engine) ?? models[0]!;
}

export function draftKind(draft: Pick<StudioDraft, "engine">): LessonKind {
  return kindOf(draft).kind;
}

export function newDraft(
  kind: LessonKind = "electrical",
  languages: readonly LessonLanguage[] = ["en", "ru"],
): StudioDraft {
  const model = models.find(model => model.kind === kind) ?? models[0]!;
  return { ...blankDraft(languages, model.engine), ...model.create() };
}
