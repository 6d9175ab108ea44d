import { designKinds } from "../../designs/installed.ts";
import { EngineError } from "../../protocol/engine.ts";
import { messageOf } from "../../protocol/error.ts";
import type { Steps } from "../../protocol/steps.ts";
import { collectParamRefs, valuesOfCase } from "../../run/bindings.ts";
import { resolveDesignParams } from "../../run/resolve.ts";
import type { PackReview } from "./review.ts";

export function* checkDesignDocument(review: PackReview): Steps<void> {
  const { design, experiment, manifest } = review.pack;
  if (!design) return;
  const { kind } = design;
  const rules = designKinds.get(kind);
  if (!rules) {
    review.report("DESIGN_KIND", `unknown design kind '${kind}'`, "design#/kind");
    return;
  }
  const { engine } = experiment.determinism;
  if (engine !== rules.engine) {
    const message = `a ${kind} design is read by ${rules.engine}, not ${engine}`;
    review.report("DESIGN_ENGINE", message, "experiment#/determinism/engine");
  }
  const features = manifest.compat.requiredEngines
    .filter(({ id }) => id === rules.engine)
    .flatMap(requirement => requirement.features ?? []);
  const needed = rules.neededFeature?.(design);
  if (needed && !features.includes(needed.feature)) {
    const message = `${needed.reason} needs the engine feature '${needed.feature}'`;
    review.report("DESIGN_FEATURE", message, "manifest.json#/compat/requiredEngines");
  }

  const bound = collectParamRefs(design, "design#");
  for (const { pointer, binding } of bound) {
    const path = pointer.slice("design#".length);
    // an element of a list has the unit of the list
    const field =
      path
        .split("/")
        .filter(key => !/^\d+$/.test(key))
        .at(-1) ?? "";
    const needed = rules.fieldUnit(field, design, path);
    if (needed !== null) review.unit(binding, needed, pointer, `'${field}' of a ${kind}`);
  }
  rules.checkReferences?.(design, (code, message, pointer) => {
    review.report(code, message, `design#${pointer}`);
  });

  // the design can't be resolved without a value for each parameter
  if (bound.some(({ binding }) => !review.parameters.has(binding.$param))) return;
  const solved = new Set<string>();
  const checkSolvable = (situation: string, set?: Record<string, number>) => {
    const values = valuesOfCase(review.parameters, set);
    const key = JSON.stringify(values);
    if (solved.has(key)) return;
    try {
      rules.solvable(resolveDesignParams(design, values));
      solved.add(key);
    } catch (error) {
      const path = error instanceof EngineError ? error.path : "";
      const message = `with the ${situation}: ${messageOf(error)}`;
      review.report("DESIGN_INVALID", message, `design#${path.replace(/^design/, "")}`);
    }
  };
  checkSolvable("defaults");
  for (const { id, parameters } of experiment.expected) {
    yield;
    checkSolvable(`case '${id}'`, parameters);
  }
}
