import type { LessonPack } from "../lesson/pack.ts";
import { VornError } from "../protocol/error.ts";
import type { EngineRegistry } from "../protocol/registry.ts";
import { type OutcomeResult, runExpectedCase } from "../run/designRuns.ts";
import { RunSession } from "../run/session.ts";

/**
 * Runs a checked pack as a class would: from its start, and with every expected case. Returns one
 * sentence for each expected result that the engine doesn't reproduce.
 */
export function replayCases(pack: LessonPack, registry: EngineRegistry): string[] {
  const options = { validateTraffic: false };
  const refusal = refusalOf(() => {
    const session = new RunSession(pack, registry, {}, options);
    session.start();
    session.reset();
  });
  if (refusal !== undefined) return [`the lesson cannot start: ${refusal}`];

  return pack.experiment.expected.flatMap(({ id }) => {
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
