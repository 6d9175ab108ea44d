import { engineApiSchema } from "../protocol/messages.ts";
import type { JsonSchema } from "../protocol/platform.ts";

/** The schemas of the pack documents and of the engine protocol, by name. */
export const packSchemas: ReadonlyMap<string, JsonSchema> = new Map<string, JsonSchema>([
  ["engine-api", engineApiSchema],
]);

/** A copy of the named schema that the caller may keep and change. */
export function schemaByName(name: string): JsonSchema {
  const schema = packSchemas.get(name);
  if (schema === undefined) throw new Error(`unknown schema ${name}`);
  return structuredClone(schema);
}
