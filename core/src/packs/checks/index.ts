import type { LessonPack, PackProblem } from "../../lesson/pack.ts";
import type { Steps } from "../../protocol/steps.ts";
import { checkCircuitDocument } from "./circuit.ts";
import { checkCircuitBuilder } from "./circuitBuilder.ts";
import { checkDesignDocument } from "./design.ts";
import { checkDesignEditor } from "./designEditor.ts";
import {
  checkCircuitFormat,
  checkDesignFormat,
  checkExpectedCases,
  checkMeasurements,
  checkMechanismFormat,
  checkNewIntegrators,
  checkParameterReferences,
  checkParameters,
  checkStop,
} from "./experiment.ts";
import { checkLesson, checkLessonTools } from "./lesson.ts";
import { checkLogicDocument } from "./logic.ts";
import { checkLogicBuilder } from "./logicBuilder.ts";
import { checkMechanismDocument } from "./mechanism.ts";
import { checkMechanismBuilder } from "./mechanismBuilder.ts";
import { checkResources } from "./resources.ts";
import { type PackCheck, PackReview } from "./review.ts";
import {
  checkBodies,
  checkComponentVisuals,
  checkMaterials,
  checkSceneIds,
  checkSceneJoints,
  checkSceneParts,
  checkSignalVisuals,
  checkViews,
  checkVisuals,
} from "./scene.ts";
import { checkTextKeys } from "./textKeys.ts";

export { type PackResourceUse, packResourceUse } from "./resources.ts";

/** In this order, since a refused pack shows its first problem. */
const checks: readonly PackCheck[] = [
  checkSceneParts,
  checkParameters,
  checkSceneIds,
  checkParameterReferences,
  checkMaterials,
  checkBodies,
  checkVisuals,
  checkSceneJoints,
  checkViews,
  checkStop,
  checkMeasurements,
  checkNewIntegrators,
  checkSignalVisuals,
  checkMechanismFormat,
  checkCircuitFormat,
  checkComponentVisuals,
  checkCircuitDocument,
  checkMechanismDocument,
  checkLogicDocument,
  checkDesignDocument,
  checkDesignFormat,
  checkExpectedCases,
  checkTextKeys,
  checkLesson,
  checkDesignEditor,
  checkCircuitBuilder,
  checkMechanismBuilder,
  checkLogicBuilder,
  checkLessonTools,
  checkResources,
];

/** Returns the problems between the documents of a pack, each of which is valid by itself. */
export function* checkPackSemantics(pack: LessonPack): Steps<PackProblem[]> {
  const review = new PackReview(pack);
  for (const check of checks) {
    const steps = check(review);
    if (steps) yield* steps;
    yield;
  }
  return review.problems;
}
