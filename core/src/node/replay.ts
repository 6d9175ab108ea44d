import type { LessonPack } from "../lesson/pack.ts";
import { VornError } from "../protocol/error.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { finish } from "../protocol/steps.ts";
import { type OutcomeResult, runExpectedCase } from "../run/expectedCases.ts";
import { findRefusedSettings } from "../run/refusedSettings.ts";
import { RunSession } from "../run/session.ts";

/**
 * Runs a checked pack as a class would: from its start, with what its controls can set, and with
 * every expected case. Returns one sentence for each refusal, and for each expected result that the
 * engine doesn't reproduce.
 */
export function replayCases(pack: LessonPack, registry: EngineRegistry): string[] {
  const options = { validateTraffic: false };
  const refusal = refusalOf(() => {
    const session = new RunSession(pack, registry, {}, options);
    session.start();
    session.reset();
  });
  if (refusal !== undefined) return [`the lesson cannot start: ${refusal}`];

  const settings = finish(findRefusedSettings(pack, registry)).map(
    ({ parameter: { id, unit }, value, refusal: { code, message }, accepted: [lowest, highest] }) =>
      `the lesson cannot start with '${id}' = ${value}: ${code}: ${message} ` +
      `('${id}' may go from ${lowest} to ${highest} ${unit})`,
  );
  const cases = pack.experiment.expected.flatMap(({ id }) => {
    let outcomes: OutcomeResult[] = [];
    const stopped = refusalOf(() => {
      ({ outcomes } = runExpectedCase(pack, registry, id, options));
    });
    if (stopped !== undefined) return [`case '${id}' cannot run: ${stopped}`];
    return outcomes
      .filter(({ pass }) => !pass)
      .map(({ measurement, measured, expected, allowed }) => {
        return `case '${id}': ${measurement} is ${measured}, not ${expected} ± ${allowed}`;
      });
  });
  return [...settings, ...cases];
}

/** Returns the refusal of the engine or the core as text. Rethrows any other error. */
function refusalOf(action: () => void): string | undefined {
  try {
    action();
    return undefined;
  } catch (error) {
    if (error instanceof VornError) return `${error.code}: ${error.message}`;
    throw error;
  }
}
