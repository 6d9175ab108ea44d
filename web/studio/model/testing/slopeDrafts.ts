import type { StudioDraft } from "../draft.ts";
import { newDraft } from "../kinds.ts";
import type { SlopeQuantity } from "../slope/setup.ts";
import { describeAbout, expectWhatIsMeasured } from "./roundTrip.ts";

/** A finished lesson about a block that slides 2 m down a surface. */
export function slopeDraft(change: (setup: SlopeSetupOf) => void = () => {}): StudioDraft {
  const draft = describeAbout(newDraft("mechanical"));
  const setup = draft.mech!;
  setup.title = { en: "Slide", ru: "Спуск" };
  setup.objective = { en: "How long does it take?", ru: "Сколько это длится?" };
  setup.q.angle.adjustable = true;
  setup.cases = [{ id: "case1", title: {}, values: { angle: 40 }, expected: {} }];
  change(setup);
  expectWhatIsMeasured(draft);
  return draft;
}

export type SlopeSetupOf = NonNullable<StudioDraft["mech"]>;

/** Lets the learner choose among values. */
export function offer(
  quantity: SlopeQuantity,
  control: "choice" | "switch",
  values: number[],
): void {
  const options = values.map(value => ({ value, label: {} }));
  Object.assign(quantity, { adjustable: true, control, options, value: values[0] });
}
