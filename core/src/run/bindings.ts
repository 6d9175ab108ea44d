import { type Bindable, isParamRef, type ParamRef, throughBinding } from "../documents/common.ts";
import type { ExperimentParameter } from "../documents/experiment.ts";
import { entryOf } from "../protocol/entries.ts";
import type { ParameterValues } from "./resolve.ts";

/** The experiment's parameters by id. */
export type DeclaredParameters = ReadonlyMap<string, ExperimentParameter>;

/** The value of a field for these parameter values, or NaN when its parameter has none. */
export function bindingValue(field: Bindable, values: ParameterValues): number {
  if (typeof field === "number") return field;
  return throughBinding(field, entryOf(values, field.$param) ?? Number.NaN);
}

/** The lowest and highest value that a field can take; null when its parameter is not declared. */
export function paramRange(
  field: Bindable,
  parameters: DeclaredParameters,
): [low: number, high: number] | null {
  if (typeof field === "number") return [field, field];
  const parameter = parameters.get(field.$param);
  if (!parameter) return null;
  const [a, b] = [throughBinding(field, parameter.min), throughBinding(field, parameter.max)];
  return [Math.min(a, b), Math.max(a, b)];
}

/** The parameters' defaults, overridden by the values that an expected case sets. */
export function valuesOfCase(
  parameters: DeclaredParameters,
  set: ParameterValues = {},
): ParameterValues {
  return Object.fromEntries(
    Array.from(parameters.values(), ({ id, default: initial }) => [
      id,
      entryOf(set, id) ?? initial,
    ]),
  );
}

export interface BoundField {
  /** `base` followed by the pointer to the field, with unescaped keys. */
  pointer: string;
  binding: ParamRef;
}

/** Every parameter reference of a document, in document order. */
export function collectParamRefs(document: unknown, base: string): BoundField[] {
  const found: BoundField[] = [];
  const way = [base];
  const walk = (value: unknown) => {
    if (typeof value !== "object" || value === null) return;
    if (isParamRef(value)) {
      found.push({ pointer: way.join("/"), binding: value });
      return;
    }
    for (const key of Object.keys(value)) {
      way.push(key);
      walk((value as Readonly<Record<string, unknown>>)[key]);
      way.pop();
    }
  };
  walk(document);
  return found;
}
