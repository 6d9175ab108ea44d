import { afterEach, expect, test, vi } from "vitest";
import { Checking } from "./checking.ts";
import { circuitDraft } from "./model/testing/circuitDrafts.ts";
import { registry } from "./model/testing/roundTrip.ts";

afterEach(() => vi.useRealTimers());

test("who waits for a check gets that of the latest edit, and nothing of another draft", async () => {
  vi.useFakeTimers();
  const draft = circuitDraft();
  const checking = new Checking(
    () => [draft, registry],
    () => {},
  );
  const versions = () => checking.upToDate().then(report => report?.generated.manifest.version);
  const first = versions();
  // the check is done and not told yet
  vi.advanceTimersToNextTimer();
  draft.info.version = "2.0.0";
  checking.soon();
  await vi.runAllTimersAsync();
  expect(await first).toBe("2.0.0");
  expect(await versions()).toBe("2.0.0");

  checking.soon();
  const other = versions();
  checking.forget();
  expect(await other).toBeUndefined();
});
