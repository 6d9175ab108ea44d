import type { Quaternion } from "../protocol/math.ts";
import type { JsonSchema } from "../protocol/platform.ts";

/** Stands for the number parameter × scale + offset; scale is 1 and offset 0 when absent. */
export interface ParamRef {
  $param: string;
  scale?: number;
  offset?: number;
}

/** A number of a stored document that a lesson may tie to one of its experiment's parameters. */
export type Bindable = number | ParamRef;

export type Vector3Of<Value> = [Value, Value, Value];
/** Euler degrees about the fixed X, then Y, then Z axes, or a unit quaternion. */
export type RotationOf<Value> = { eulerDeg: Vector3Of<Value> } | { quaternion: Quaternion };

export function isParamRef(value: unknown): value is ParamRef {
  return typeof value === "object" && value !== null && Object.hasOwn(value, "$param");
}

/** The value of a reference, given its parameter's value. */
export function throughBinding({ scale = 1, offset = 0 }: ParamRef, value: number): number {
  return value * scale + offset;
}

// The functions below build schemas. Documents are closed throughout: a misspelt optional member is
// refused instead of being silently ignored.

export type Members = Readonly<Record<string, JsonSchema>>;

/** An object with these members and no others. */
export const closed = (required: Members, optional: Members = {}): JsonSchema => ({
  type: "object",
  additionalProperties: false,
  ...(Object.keys(required).length > 0 ? { required: Object.keys(required) } : {}),
  properties: { ...required, ...optional },
});

/** An object with free keys that match the pattern. */
export const mapOf = (value: JsonSchema, keyPattern = namePattern): JsonSchema => ({
  type: "object",
  additionalProperties: false,
  patternProperties: { [keyPattern]: value },
});

export const listOf = (items: JsonSchema, minItems: number, maxItems: number): JsonSchema => ({
  type: "array",
  items,
  ...(minItems > 0 ? { minItems } : {}),
  maxItems,
});

/** A list in which no item repeats. */
export const setOf = (items: JsonSchema, minItems: number, maxItems: number): JsonSchema => ({
  ...(listOf(items, minItems, maxItems) as object),
  uniqueItems: true,
});

/** A list of exactly that many items. */
export const tupleOf = (items: JsonSchema, length: number): JsonSchema =>
  listOf(items, length, length);

export const ref = (definition: string): JsonSchema => ({ $ref: `#/$defs/${definition}` });
export const constant = (value: string | number): JsonSchema => ({ const: value });
export const choice = (...values: (string | number | null)[]): JsonSchema => ({ enum: values });
export const oneOf = (...alternatives: JsonSchema[]): JsonSchema => ({ oneOf: alternatives });

export const number: JsonSchema = { type: "number" };
export const boolean: JsonSchema = { type: "boolean" };
export const anyObject: JsonSchema = { type: "object" };
export const atLeast = (minimum: number): JsonSchema => ({ type: "number", minimum });
export const between = (minimum: number, maximum: number): JsonSchema => ({
  type: "number",
  minimum,
  maximum,
});
/** A number greater than the first bound and, where given, not above the second. */
export const above = (exclusiveMinimum: number, maximum?: number): JsonSchema => ({
  type: "number",
  exclusiveMinimum,
  ...(maximum === undefined ? {} : { maximum }),
});
export const integer = (minimum: number, maximum: number): JsonSchema => ({
  type: "integer",
  minimum,
  maximum,
});
/** A text of at most that many code points. */
export const text = (maxLength: number, pattern?: string): JsonSchema => ({
  type: "string",
  maxLength,
  ...(pattern === undefined ? {} : { pattern }),
});

const namePattern = "^[a-z][a-z0-9_]*$";
export const localeKeyPattern = "^[a-z][a-z0-9_]*(\\.[a-z0-9_]+)*$";
export const localeTagPattern = "^[a-z]{2,3}(-[A-Z][a-z]{3})?(-[A-Z]{2})?$";
export const engineIdPattern = "^[a-z][a-z0-9]*(\\.[a-z][a-z0-9-]*)+$";
/** A logic component's id, or "component.port". */
export const signalPattern = "^[a-z][a-z0-9_]*(\\.[a-z][a-z0-9_]*)?$";
/** A name of a design engine's value, or "name:object". */
export const valueKeyPattern = "^[a-z][a-z0-9_]*(:[a-z0-9][a-z0-9_.]*)?$";

/**
 * The definitions that documents share. A schema never refers into another, so each document takes
 * those it uses into its own `$defs`.
 */
export const shared = {
  id: text(64, namePattern),
  localeKey: text(100, localeKeyPattern),
  path: text(120, "^[A-Za-z0-9_][A-Za-z0-9_.-]*(/[A-Za-z0-9_][A-Za-z0-9_.-]*){0,5}$"),
  paramRef: closed({ $param: ref("id") }, { scale: number, offset: number }),
  num: oneOf(number, ref("paramRef")),
  numRef: oneOf(number, ref("paramRef")),
  vec3: tupleOf(number, 3),
  vec3Ref: tupleOf(ref("numRef"), 3),
  rotation: oneOf(
    closed({ eulerDeg: ref("vec3Ref") }),
    closed({ quaternion: tupleOf(between(-1, 1), 4) }),
  ),
} satisfies Members;

/** A list of objects whose members are checked elsewhere. */
export const objects = (maxItems: number, minItems = 0) => listOf(anyObject, minItems, maxItems);
export const ids = (maxItems: number) => setOf(ref("id"), 0, maxItems);
/** The values among which a learner may choose. */
export const offered = (value: JsonSchema, maxItems = 8) => setOf(value, 0, maxItems);
/** The member of an editor's options that lists what the learner may do. */
export const operationsOf = (operations: readonly string[]): Members => ({
  operations: setOf(choice(...operations), 1, operations.length),
});

/** A whole schema document: its identity, the constraint of its root and its definitions. */
export function documentSchema(
  path: string,
  title: string,
  root: JsonSchema,
  definitions: Members,
): JsonSchema {
  return {
    $schema: "https://json-schema.org/draft/2020-12/schema",
    $id: `https://vornalis.invalid/schemas/${path}.schema.json`,
    title,
    ...(root as object),
    $defs: definitions,
  };
}
