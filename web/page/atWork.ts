import { latestOnly } from "./latestOnly.ts";

const ask = latestOnly();

/** Has the page show that it is at work until that is done; of several, the last one. */
export async function shownAtWork<Result>(work: Promise<Result>): Promise<Result> {
  const isLatest = ask();
  const { classList } = document.body;
  classList.add("at-work");
  try {
    return await work;
  } finally {
    if (isLatest()) classList.remove("at-work");
  }
}
