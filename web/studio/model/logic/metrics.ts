import { logicMetricNames } from "../../../../core/src/builders/logic/metrics.ts";
import type { StudioKey } from "../../../i18n/studioTexts.ts";
import type { MetricSpec, NamedMetric } from "../goals.ts";

const count: MetricSpec = { unit: "1", kind: "count", tol: 0 };
const seconds: MetricSpec = { unit: "s", kind: "value", tol: 1e-9 };

/** The figures of a learner's circuit, in the order in which authors choose among them. */
export const logicMetricTable: ReadonlyMap<string, NamedMetric> = new Map(
  logicMetricNames.map(name => {
    const text: StudioKey = `lm_${name}`;
    return [name, { text, ...(name === "clock_period" ? seconds : count) }];
  }),
);
