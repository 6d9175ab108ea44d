import type { LogicComponent } from "../../../../core/src/documents/logic.ts";
import type {
  LogicBuilderTask,
  LogicPart,
  QuarterTurn,
} from "../../../../core/src/lesson/builderTasks.ts";
import { roundTo } from "../../../../core/src/protocol/math.ts";
import { logicSceneScale } from "../../../tools/builders/logic/logicScene.ts";
import { openChallengeTexts } from "../builtLesson.ts";
import type { StudioDraft } from "../draft.ts";
import { conditionsFromExpression } from "../goals.ts";
import { Bindings, type OpenedPack } from "../openedPack.ts";
import {
  type LogicBuilderSettings,
  type LogicLesson,
  type LogicQuantity,
  type LogicTarget,
  learnerGates,
  newLogicLesson,
} from "./lesson.ts";
import { logicMetricTable } from "./metrics.ts";
import { authorLogicTask } from "./subject.ts";

type Reader = Bindings<LogicTarget>;

/**
 * The lesson whose circuit the pack has, or null when it isn't drawn on the author's board. What
 * else may differ shows when the lesson is compiled again.
 */
export function openLogic(opened: OpenedPack): Pick<StudioDraft, "logic"> | null {
  const { logic, experiment, lesson } = opened.pack;
  const [stop] = experiment.stop;
  if (!logic || stop?.type !== "time") return null;

  const bindings: Reader = new Bindings(opened);
  const parts = logic.components.map(component => readPart(component, opened, bindings));
  const schedule = (logic.schedule ?? []).map(({ at, input, value }, i) => {
    const id = String(i + 1);
    const target = { obj: "change", id, field: "at" } as const;
    return { at: bindings.read(at, `at_${id}`, target), input, value };
  });
  const run = bindings.read(stop.seconds, "run_time", { obj: "run", id: "", field: "seconds" });
  const bound = bindings.complete();

  const usual = newLogicLesson();
  const cases = opened.cases(usual.tolerance);
  const task = lesson?.logicBuilder;
  const builder = task ? openBuilder(task, opened) : usual.builder;
  if (!parts.every(part => part !== null) || !bound || !cases || !builder) return null;
  const named = logic.components.filter(({ type }) => type === "input" || type === "output");
  const draft: LogicLesson = {
    ...opened.experimentTexts(),
    design: {
      version: 1,
      parts,
      wires: logic.wires.map(({ id, from, to }) => ({
        id,
        from: { part: from.component, port: from.port as "y" },
        to: { part: to.component, port: to.port as "a" },
      })),
    },
    names: Object.fromEntries(named.map(({ id, nameKey }) => [id, opened.texts(nameKey)])),
    schedule,
    params: bound.map(({ parameter, target }) => ({ target, ...opened.setting(parameter) })),
    measures: experiment.measurements.map(({ quantity, signal = "", labelKey }) => ({
      signal,
      quantity: quantity as LogicQuantity,
      label: opened.texts(labelKey),
    })),
    run,
    ...cases,
    builder,
  };
  return { logic: draft };
}

function readPart(
  { id, type, kind, inputs, initial, periodSeconds }: LogicComponent,
  { pack }: OpenedPack,
  bindings: Reader,
): LogicPart | null {
  const place = pack.scene.visuals.find(visual => visual.id === `v_${id}`)?.local;
  const [x, , z] = place?.position ?? [];
  if (typeof x !== "number" || typeof z !== "number") return null;
  const item = kind ?? type;
  const { width, height } = authorLogicTask.board;
  const turned = (360 - (place?.rotation?.eulerDeg[1] ?? 0)) % 360;
  const start = () => bindings.read(initial, `init_${id}`, { obj: "input", id, field: "initial" });
  const period = () =>
    bindings.read(periodSeconds, `period_${id}`, { obj: "clock", id, field: "period" });
  return {
    id,
    item,
    x: roundTo(x / logicSceneScale + width / 2, 6),
    y: roundTo(z / logicSceneScale + height / 2, 6),
    rot: turned as QuarterTurn,
    ...(inputs === undefined ? {} : { inputs }),
    ...(item === "switch" || item === "sensor" ? { initial: start() as 0 | 1 } : {}),
    ...(item === "clock" ? { period: period() } : {}),
  };
}

function openBuilder(task: LogicBuilderTask, opened: OpenedPack): LogicBuilderSettings | null {
  const usual = newLogicLesson().builder;
  const { palette, operations = [], maxWires, run, initial } = task;
  const entries = new Map(palette.map(entry => [entry.id, entry]));
  const inputs = palette.find(entry => entry.inputs)?.inputs;
  const period = entries.get("clock")?.period;
  const challenges: LogicBuilderSettings["challenges"] = [];
  for (const challenge of task.challenges ?? []) {
    const { check, solution, trials = [] } = challenge;
    const conditions =
      check === undefined
        ? []
        : conditionsFromExpression(check, name => logicMetricTable.has(name));
    if (!conditions || !solution) return null;
    challenges.push({
      ...openChallengeTexts(challenge, opened),
      conditions,
      trials: trials.map(({ steps }) => ({
        steps: steps.map(({ set, wait, expect, rises, hintKey }) => ({
          set: { ...set },
          wait,
          expect: { ...expect },
          rises: { ...rises },
          hint: opened.texts(hintKey),
        })),
      })),
      solution: structuredClone(solution),
    });
  }
  const gates = learnerGates.map(type => [type, entries.get(type)?.max ?? 0]);
  return {
    on: true,
    gates: Object.fromEntries(gates) as LogicBuilderSettings["gates"],
    inputs: inputs
      ? { min: inputs.min ?? 2, max: inputs.max ?? inputs.default, def: inputs.default }
      : usual.inputs,
    periods: period ? [...(period.options ?? [])] : usual.periods,
    period: period?.default ?? usual.period,
    operations: [...operations],
    maxWires: maxWires ?? usual.maxWires,
    run: run?.seconds ?? usual.run,
    start: initial ? structuredClone(initial) : null,
    challenges,
  };
}
