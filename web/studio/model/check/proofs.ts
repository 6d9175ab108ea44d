import type { BilingualText } from "../bilingual.ts";
import type { StudioDraft } from "../draft.ts";
import type { ChallengeCheck, CheckReport } from "./check.ts";

/** Whether the check found that learners can do a task or a challenge. */
export interface ProofStatus {
  readonly kind: "task" | "challenge";
  readonly id: string;
  readonly title: BilingualText;
  /** It fails when the author's solution doesn't work; without any proof it is unverified. */
  readonly status: "proven" | "unverified" | "fails";
  readonly by: "case" | "example" | "solution" | null;
  /** The cases or examples that prove it. */
  readonly with: readonly string[];
  /** The learner has nothing left to do. */
  readonly start: boolean;
}

export function proofStatus(draft: StudioDraft, report: CheckReport): ProofStatus[] {
  const tasks = draft.tasks.map(({ id, title }): ProofStatus => {
    const cases = report.taskCases.get(id) ?? [];
    return { kind: "task", id, title, ...provenBy("case", cases), start: false };
  });
  return [...tasks, ...report.challenges.map(ofChallenge)];
}

function ofChallenge(check: ChallengeCheck): ProofStatus {
  const { id, title, startMeets: start, solved, error, editProblems, examples } = check;
  const item = { kind: "challenge", id, title, start } as const;
  if (examples) return { ...item, ...provenBy("example", examples) };
  return solved && error === null && editProblems.length === 0
    ? { ...item, status: "proven", by: "solution", with: [] }
    : { ...item, status: "fails", by: null, with: [] };
}

function provenBy(by: "case" | "example", ids: readonly string[]) {
  return ids.length > 0
    ? ({ status: "proven", by, with: ids } as const)
    : ({ status: "unverified", by: null, with: [] } as const);
}
