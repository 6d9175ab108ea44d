import { escapePointerToken, VornError } from "./error.ts";
import { type JsonSchema, platform } from "./platform.ts";

/** One violation of a schema, with its JSON pointer in the value. */
export interface SchemaError {
  pointer: string;
  message: string;
}

type SchemaObject = { readonly [keyword: string]: unknown };

const annotations = new Set([
  "$schema",
  "$id",
  "$comment",
  "$defs",
  "title",
  "description",
  "default",
  "examples",
  "deprecated",
]);
const assertions = new Set([
  "type",
  "enum",
  "const",
  "properties",
  "required",
  "additionalProperties",
  "patternProperties",
  "minProperties",
  "items",
  "minItems",
  "maxItems",
  "uniqueItems",
  "contains",
  "minimum",
  "maximum",
  "exclusiveMinimum",
  "exclusiveMaximum",
  "minLength",
  "maxLength",
  "pattern",
  "$ref",
  "oneOf",
  "anyOf",
  "allOf",
]);

const loaded = new Map<string, JsonSchema>();
const patterns = new Map<string, RegExp>();

/** Returns the host's schema of that name, which is checked once and cached. */
export function loadSchema(name: string): JsonSchema {
  let schema = loaded.get(name);
  if (schema === undefined) {
    schema = platform().schema(name);
    checkSchema(schema);
    loaded.set(name, schema);
  }
  return schema;
}

/** Throws for a schema with keywords that the validator doesn't support. */
export function checkSchema(node: JsonSchema, root: JsonSchema = node, location = "#"): void {
  if (typeof node === "boolean") return;
  for (const key of Object.keys(node)) {
    if (!annotations.has(key) && !assertions.has(key)) {
      throw new VornError("SCHEMA_UNSUPPORTED", `unsupported keyword ${key}`, location);
    }
  }
  if (typeof node.$ref === "string") resolveReference(node.$ref, root);
  if (typeof node.pattern === "string") compiled(node.pattern);
  const check = (schema: unknown, place: string) =>
    checkSchema(schema as JsonSchema, root, `${location}/${place}`);
  for (const [name, schema] of members(node.properties)) check(schema, `properties/${name}`);
  for (const [pattern, schema] of members(node.patternProperties)) {
    compiled(pattern);
    check(schema, `patternProperties/${pattern}`);
  }
  for (const keyword of ["items", "contains", "additionalProperties"]) {
    if (node[keyword] !== undefined) check(node[keyword], keyword);
  }
  for (const keyword of ["oneOf", "anyOf", "allOf"]) {
    list(node[keyword]).forEach((schema, i) => {
      check(schema, `${keyword}/${i}`);
    });
  }
  for (const [name, schema] of members(node.$defs)) check(schema, `$defs/${name}`);
}

/** Returns all violations of the schema, in the order found. */
export function validateJson(
  value: unknown,
  schema: JsonSchema,
  root: JsonSchema = schema,
): SchemaError[] {
  const errors: SchemaError[] = [];
  validateValue(value, schema, root, errors);
  return errors;
}

/** Whether two JSON values are equal, whatever the order of object members. */
function deepEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a) || Array.isArray(b)) {
    return (
      Array.isArray(a) &&
      Array.isArray(b) &&
      a.length === b.length &&
      a.every((element, i) => deepEqual(element, b[i]))
    );
  }
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every(
      key => Object.hasOwn(b, key) && deepEqual((a as SchemaObject)[key], (b as SchemaObject)[key]),
    )
  );
}

/** Adds what is wrong with the value to `errors`, whose pointers begin at the value. */
function validateValue(
  value: unknown,
  schema: JsonSchema,
  root: JsonSchema,
  errors: SchemaError[],
): void {
  if (schema === true) return;
  if (schema === false) {
    report(errors, "no value is allowed here");
    return;
  }
  if (typeof schema.$ref === "string") {
    validateValue(value, resolveReference(schema.$ref, root), root, errors);
  }
  if (schema.type !== undefined) {
    const types = (Array.isArray(schema.type) ? schema.type : [schema.type]) as string[];
    if (!types.some(type => matchesType(value, type))) {
      // with the wrong type, all further errors would be noise
      report(errors, `expected type ${types.join("/")}, got ${typeName(value)}`);
      return;
    }
  }
  if (Object.hasOwn(schema, "const") && !deepEqual(value, schema.const)) {
    report(errors, `must equal ${JSON.stringify(schema.const)}`);
  }
  if (Array.isArray(schema.enum) && !schema.enum.some(allowed => deepEqual(value, allowed))) {
    const allowed = schema.enum.map(one => JSON.stringify(one)).join(", ");
    report(errors, `must be one of ${allowed}`);
  }
  if (typeof value === "number" && Number.isFinite(value)) checkBounds(value, schema, errors);
  else if (typeof value === "string") checkText(value, schema, errors);
  else if (Array.isArray(value)) checkItems(value, schema, root, errors);
  else if (typeof value === "object" && value !== null) {
    checkMembers(value as SchemaObject, schema, root, errors);
  }
  for (const node of list(schema.allOf)) validateValue(value, node as JsonSchema, root, errors);
  if (schema.anyOf !== undefined) checkAlternatives("anyOf", value, schema, root, errors);
  if (schema.oneOf !== undefined) checkAlternatives("oneOf", value, schema, root, errors);
}

function report(errors: SchemaError[], message: string): void {
  errors.push({ pointer: "", message });
}

/**
 * Validates a member of an object or a list. Its place is written only into errors: for the many
 * values without any, writing it would take longer than all checks.
 */
function validateMember(
  child: unknown,
  node: unknown,
  root: JsonSchema,
  token: string | number,
  errors: SchemaError[],
): void {
  const before = errors.length;
  validateValue(child, node as JsonSchema, root, errors);
  for (let i = before; i < errors.length; i++) {
    const { pointer, message } = errors[i]!;
    errors[i] = { pointer: `/${escapePointerToken(String(token))}${pointer}`, message };
  }
}

function checkItems(
  value: readonly unknown[],
  schema: SchemaObject,
  root: JsonSchema,
  errors: SchemaError[],
): void {
  const { minItems, maxItems, items, contains } = schema;
  if (typeof minItems === "number" && value.length < minItems) {
    report(errors, `needs at least ${minItems} items`);
  }
  const tooMany = typeof maxItems === "number" && value.length > maxItems;
  if (tooMany) report(errors, `allows at most ${maxItems} items`);
  if (schema.uniqueItems === true && !tooMany) {
    const repeat = firstRepeat(value);
    if (repeat >= 0) report(errors, `items must be unique (item ${repeat} repeats)`);
  }
  if (items !== undefined) {
    for (let i = 0; i < value.length; i++) validateMember(value[i], items, root, i, errors);
  }
  if (
    contains !== undefined &&
    !value.some(element => validateJson(element, contains as JsonSchema, root).length === 0)
  ) {
    report(errors, "no item matches the required 'contains' schema");
  }
}

function checkMembers(
  value: SchemaObject,
  schema: SchemaObject,
  root: JsonSchema,
  errors: SchemaError[],
): void {
  for (const name of list(schema.required) as string[]) {
    if (!Object.hasOwn(value, name)) report(errors, `missing required property '${name}'`);
  }
  const keys = Object.keys(value);
  if (typeof schema.minProperties === "number" && keys.length < schema.minProperties) {
    report(errors, `needs at least ${schema.minProperties} properties`);
  }
  const properties = schema.properties as SchemaObject | undefined;
  const byPattern = members(schema.patternProperties);
  const additional = schema.additionalProperties;
  for (const key of keys) {
    let known = false;
    if (properties && Object.hasOwn(properties, key)) {
      known = true;
      validateMember(value[key], properties[key], root, key, errors);
    }
    for (const [pattern, node] of byPattern) {
      if (!compiled(pattern).test(key)) continue;
      known = true;
      validateMember(value[key], node, root, key, errors);
    }
    if (known || additional === undefined) continue;
    if (additional === false) {
      errors.push({ pointer: `/${escapePointerToken(key)}`, message: `unknown property '${key}'` });
    } else validateMember(value[key], additional, root, key, errors);
  }
}

function checkBounds(value: number, schema: SchemaObject, errors: SchemaError[]): void {
  const { minimum, maximum, exclusiveMinimum, exclusiveMaximum } = schema;
  if (typeof minimum === "number" && value < minimum) report(errors, `must be >= ${minimum}`);
  if (typeof maximum === "number" && value > maximum) report(errors, `must be <= ${maximum}`);
  if (typeof exclusiveMinimum === "number" && value <= exclusiveMinimum) {
    report(errors, `must be > ${exclusiveMinimum}`);
  }
  if (typeof exclusiveMaximum === "number" && value >= exclusiveMaximum) {
    report(errors, `must be < ${exclusiveMaximum}`);
  }
}

function checkText(value: string, schema: SchemaObject, errors: SchemaError[]): void {
  const { minLength, maxLength, pattern } = schema;
  if (typeof minLength === "number" || typeof maxLength === "number") {
    let length = 0;
    for (const _ of value) length++;
    if (typeof minLength === "number" && length < minLength) {
      report(errors, `string shorter than ${minLength}`);
    }
    if (typeof maxLength === "number" && length > maxLength) {
      report(errors, `string longer than ${maxLength}`);
    }
  }
  if (typeof pattern === "string" && !compiled(pattern).test(value)) {
    report(errors, `does not match pattern ${pattern}`);
  }
}

function checkAlternatives(
  keyword: "anyOf" | "oneOf",
  value: unknown,
  schema: SchemaObject,
  root: JsonSchema,
  errors: SchemaError[],
): void {
  const alternatives = list(schema[keyword]) as JsonSchema[];
  const matching = alternatives.filter(
    node => !isOther(value, node, root) && validateJson(value, node, root).length === 0,
  ).length;
  if (matching === 0) {
    report(errors, `no alternative of ${keyword} matches`);
    const findings = alternatives.map(node => validateJson(value, node, root));
    const closest = findings.reduce(
      (best, found) => (found.length < best.length ? found : best),
      findings[0] ?? [],
    );
    for (const error of closest) errors.push(error);
  } else if (keyword === "oneOf" && matching > 1) {
    report(errors, "matches more than one alternative of oneOf");
  }
}

/** Whether the value's type, or a member such as `kind`, shows at once that it is another alternative. */
function isOther(value: unknown, schema: JsonSchema, root: JsonSchema): boolean {
  if (typeof schema === "boolean") return false;
  if (typeof schema.$ref === "string") {
    return isOther(value, resolveReference(schema.$ref, root), root);
  }
  if (typeof schema.type === "string" && !matchesType(value, schema.type)) return true;
  if (typeof value !== "object" || value === null) return false;
  const properties = (schema.properties ?? {}) as Record<string, SchemaObject>;
  for (const name in properties) {
    const wanted = properties[name]?.const;
    if (typeof wanted !== "string" || !Object.hasOwn(value, name)) continue;
    if ((value as SchemaObject)[name] !== wanted) return true;
  }
  return false;
}

function resolveReference(reference: string, root: JsonSchema): JsonSchema {
  if (reference === "#") return root;
  const prefix = "#/$defs/";
  const name = reference.slice(prefix.length);
  const definitions =
    typeof root === "boolean" ? undefined : (root.$defs as SchemaObject | undefined);
  if (!reference.startsWith(prefix) || !definitions || !Object.hasOwn(definitions, name)) {
    throw new VornError("SCHEMA_UNSUPPORTED", `bad $ref ${reference}`);
  }
  return definitions[name] as JsonSchema;
}

function matchesType(value: unknown, type: string): boolean {
  switch (type) {
    case "null":
      return value === null;
    case "boolean":
    case "string":
      return typeof value === type;
    case "number":
      return typeof value === "number" && Number.isFinite(value);
    case "integer":
      return Number.isInteger(value);
    case "array":
      return Array.isArray(value);
    case "object":
      return typeof value === "object" && value !== null && !Array.isArray(value);
    default:
      return false;
  }
}

function typeName(value: unknown): string {
  if (value === null) return "null";
  if (Array.isArray(value)) return "array";
  return Number.isInteger(value) ? "integer" : typeof value;
}

/**
 * Returns the first index whose element equals an earlier one, or -1. Looks elements up by their
 * text, so that a long list doesn't take quadratic time.
 */
function firstRepeat(elements: readonly unknown[]): number {
  const seen = new Map<string, unknown[]>();
  for (let i = 0; i < elements.length; i++) {
    const element = elements[i];
    const text = sortedText(element);
    const alike = seen.get(text);
    if (!alike) seen.set(text, [element]);
    else if (alike.some(earlier => deepEqual(earlier, element))) return i;
    else alike.push(element);
  }
  return -1;
}

/** The value as JSON text, the same for every order of object members. */
function sortedText(value: unknown): string {
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "";
  if (Array.isArray(value)) return `[${value.map(sortedText).join()}]`;
  const object = value as SchemaObject;
  const texts = Object.keys(object)
    .sort()
    .map(key => `${JSON.stringify(key)}:${sortedText(object[key])}`);
  return `{${texts.join()}}`;
}

function compiled(pattern: string): RegExp {
  let regex = patterns.get(pattern);
  if (!regex) {
    regex = new RegExp(pattern, "u");
    patterns.set(pattern, regex);
  }
  return regex;
}

function members(value: unknown): [string, unknown][] {
  return typeof value === "object" && value !== null ? Object.entries(value) : [];
}

function list(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Throws the first violation of the named schema, if there is one. */
export function validateAgainstSchema(value: unknown, schema: string, location: string): void {
  const [first, ...others] = validateJson(value, loadSchema(schema));
  if (!first) return;
  throw new VornError(
    "SCHEMA_VIOLATION",
    `${first.message} (+${others.length} more)`,
    `${location}#${first.pointer}`,
  );
}
