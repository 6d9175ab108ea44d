import { runLogicChallengeSteps } from "../../builders/logic/challenge.ts";
import { compileLogicDesign, type LogicCompileResult } from "../../builders/logic/compile.ts";
import { logicMetricNames } from "../../builders/logic/metrics.ts";
import {
  clockPeriods,
  type LogicOffer,
  logicInputRange,
  logicInputTypes,
  logicOffer,
  logicOutputTypes,
  logicPaletteTypes,
  maxLogicParts,
  maxLogicWires,
} from "../../builders/logic/offer.ts";
import { validateLogicDesign } from "../../builders/logic/validate.ts";
import { halfPeriodTicks } from "../../engines/digital-logic/circuit.ts";
import { hasInputCount } from "../../engines/digital-logic/ports.ts";
import type {
  LogicBuilderTask,
  LogicChallenge,
  LogicDesign,
  LogicPaletteItem,
  LogicPartType,
  LogicTrialStep,
} from "../../lesson/builderTasks.ts";
import type { Steps } from "../../protocol/steps.ts";
import { createEngineRegistry } from "../../run/engines.ts";
import { checkDesign, checkFigures } from "./challenges.ts";
import type { PackReview } from "./review.ts";

const base = "lesson#/logicBuilder";
const logicEngine = "vornalis.digital-logic";
const figures = { name: "logic builder", metrics: logicMetricNames };

/** The most time steps of a challenge's trials: an hour at the usual hundredth of a second. */
const maxTrialTicks = 360000;

export function* checkLogicBuilder(review: PackReview): Steps<void> {
  const { lesson, experiment, manifest } = review.pack;
  const task = lesson?.logicBuilder;
  if (!task) return;
  review.needsFormat("0.5", "lesson.logicBuilder", base, " or newer");
  const { engine } = experiment.determinism;
  if (engine !== logicEngine) {
    const message = `a logic builder runs on ${logicEngine}, the experiment uses ${engine}`;
    review.report("BUILDER_ENGINE", message, base);
    return;
  }
  const features = review.offeredFeatures();
  if (!features.includes("live-inputs")) {
    const message =
      "the builder changes inputs during a run: the engine requirement needs the feature 'live-inputs'";
    review.report("BUILDER_FEATURE", message, base);
  }
  checkPalette(review, task, features);

  const offer = logicOffer(task, features);
  const { maxLogicComponents, maxLogicWires: declaredWires } = manifest.resources;
  const [parts, wires] = [maxLogicParts(offer), maxLogicWires(task)];
  review.declared(parts, maxLogicComponents, `the builder allows ${parts} logic components`);
  review.declared(wires, declaredWires, `the builder allows ${wires} wires`);

  const challengeIds = new Set<string>();
  for (const [i, challenge] of (task.challenges ?? []).entries()) {
    const where = `${base}/challenges/${i}`;
    review.uniqueIds([challenge], "challenge", () => where, challengeIds);
    yield* checkChallenge(review, task, offer, challenge, where);
    yield;
  }
  for (const [i, { design }] of (task.examples ?? []).entries()) {
    compileWorking(review, task, offer, design, `${base}/examples/${i}`);
    yield;
  }
  if (task.initial) {
    checkDesign(review, validateLogicDesign(task.initial, task, offer), `${base}/initial`);
  }
}

function checkPalette(
  review: PackReview,
  { palette }: LogicBuilderTask,
  features: readonly string[],
): void {
  const ids = new Set<string>();
  palette.forEach((entry, i) => {
    const where = `${base}/palette/${i}`;
    const { id, type } = entry;
    if (ids.has(id)) review.report("ID_DUPLICATE", `palette lists '${id}' twice`, where);
    ids.add(id);
    const { feature } = logicPaletteTypes[type];
    if (!features.includes(feature)) {
      const message = `palette entry ${id} (${type}) needs the engine feature '${feature}' in the engine requirement`;
      review.report("BUILDER_FEATURE", message, where);
    }
    checkSettings(review, entry, where);
  });
}

function checkSettings(review: PackReview, entry: LogicPaletteItem, where: string): void {
  const { type, inputs, initial, period } = entry;
  const refuse = (message: string, member = "") =>
    review.report("BUILDER_PALETTE", message, where + member);
  if (inputs && !hasInputCount(type)) {
    refuse("only AND, OR and XOR gates have a number of inputs", "/inputs");
  } else if (inputs) {
    const [fewest, most] = logicInputRange(entry);
    if (!(fewest <= inputs.default && inputs.default <= most)) {
      refuse("the number of inputs needs min <= default <= max", "/inputs");
    }
  }
  if (initial !== undefined && type !== "switch" && type !== "sensor") {
    refuse("only switches and sensors have a start value", "/initial");
  }
  if (type === "clock" && !period) refuse("a clock needs a period");
  if (type !== "clock" && period) refuse("only clocks have a period");
  if (!period) return;
  const periods = clockPeriods(entry);
  if (!periods.includes(period.default)) {
    refuse("the default period must be one of the options", "/period");
  }
  const dt = review.pack.experiment.determinism.fixedTimestep;
  for (const seconds of periods) {
    if (halfPeriodTicks(seconds, dt) !== null) continue;
    const message = `clock period ${seconds} s is not an even number of time steps of ${dt} s`;
    review.report("LOGIC_CLOCK", message, `${where}/period`);
  }
}

function* checkChallenge(
  review: PackReview,
  task: LogicBuilderTask,
  offer: LogicOffer,
  challenge: LogicChallenge,
  where: string,
): Steps<void> {
  const { trials, check, solution } = challenge;
  if (!trials && check === undefined) {
    const message = "a challenge needs trials, a check, or both";
    review.report("BUILDER_CHALLENGE", message, where);
  }
  if (check !== undefined) checkFigures(review, check, figures, `${where}/check`);
  trials?.forEach(({ steps }, t) => {
    steps.forEach((step, s) => {
      checkStep(review, task, step, `${where}/trials/${t}/steps/${s}`);
    });
  });

  const dt = review.pack.experiment.determinism.fixedTimestep;
  const seconds = (trials ?? [])
    .flatMap(({ steps }) => steps)
    .reduce((sum, { wait }) => sum + wait, 0);
  const ticks = Math.round(seconds / dt);
  if (ticks > maxTrialTicks) {
    const message = `the trials take ${ticks} time steps, more than ${maxTrialTicks}: they need shorter waits`;
    review.report("LIMIT_EXCEEDED", message, `${where}/trials`);
    return;
  }

  if (!solution) return;
  const place = `${where}/solution`;
  const compiled = compileWorking(review, task, offer, solution, place);
  if (!compiled) return;
  const context = { pack: review.pack, registry: createEngineRegistry() };
  const result = yield* runLogicChallengeSteps(context, solution, compiled, offer, challenge);
  if (result.solved) return;
  const { missing, failure, engine } = result;
  let reason = "its check does not hold";
  if (missing.length > 0) reason = `missing ${missing.join(", ")}`;
  else if (failure) {
    const { trial, step, item, got, expected, kind } = failure;
    const what =
      kind === "rises"
        ? `${item} switched on ${got} time(s), expected ${expected}`
        : `${item} is ${got}, expected ${expected}`;
    reason = `trial ${trial + 1}, step ${step + 1}: ${what}`;
  } else if (engine) reason = `${engine.code}: ${engine.message}`;
  const message = `the solution does not solve the challenge: ${reason}`;
  review.report("BUILDER_SOLUTION", message, place);
}

function checkStep(
  review: PackReview,
  { palette }: LogicBuilderTask,
  { set = {}, expect = {}, rises = {}, wait }: LogicTrialStep,
  where: string,
): void {
  const types = new Map(palette.map(({ id, type }) => [id, type]));
  const checkNames = (
    member: string,
    names: object,
    allowed: readonly LogicPartType[],
    what: string,
  ) => {
    for (const name of Object.keys(names)) {
      const type = types.get(name);
      if (type && allowed.includes(type)) continue;
      const message = `'${name}' is not a ${what} of the palette`;
      review.report("BUILDER_CHALLENGE", message, `${where}/${member}`);
    }
  };
  checkNames("set", set, logicInputTypes, "switch, button or sensor");
  checkNames("expect", expect, logicOutputTypes, "lamp or siren");
  checkNames("rises", rises, logicOutputTypes, "lamp or siren");
  const dt = review.pack.experiment.determinism.fixedTimestep;
  const ticks = wait / dt;
  if (Math.abs(ticks - Math.round(ticks)) > 1e-6) {
    const message = `wait ${wait} s is not a whole number of time steps of ${dt} s`;
    review.report("BUILDER_CHALLENGE", message, `${where}/wait`);
  }
}

/** Compiles a design that must work. Reports the reasons and returns null when it doesn't. */
function compileWorking(
  review: PackReview,
  task: LogicBuilderTask,
  offer: LogicOffer,
  design: LogicDesign,
  where: string,
): LogicCompileResult | null {
  if (!checkDesign(review, validateLogicDesign(design, task, offer), where)) return null;
  const compiled = compileLogicDesign(design, task, offer);
  for (const { severity, code, parts, ports = [] } of compiled.issues) {
    if (severity !== "error") continue;
    const message = `does not work: ${code} (${[...parts, ...ports].join(", ")})`;
    review.report("BUILDER_DESIGN", message, where);
  }
  return compiled.ok ? compiled : null;
}
