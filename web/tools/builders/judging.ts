import type { BuilderChallenge } from "../../../core/src/lesson/builderTasks.ts";
import { evaluateExpression } from "../../../core/src/run/expressions.ts";
import { type ChallengeRecords, recordMet } from "../editing/challengeCards.ts";

/**
 * Records the challenges that a design meets by what was measured of it; returns those whose record is
 * new or better than before.
 */
export function judgeByMetrics<Challenge extends Pick<BuilderChallenge, "id" | "check">>(
  challenges: readonly Challenge[],
  records: ChallengeRecords,
  metrics: Readonly<Record<string, number>>,
  assisted: boolean,
): Challenge[] {
  return challenges.filter(
    ({ id, check }) =>
      evaluateExpression(check, { params: {}, measures: null, metrics }) === 1 &&
      recordMet(records, id, assisted),
  );
}
