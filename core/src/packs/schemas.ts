import { designSchema } from "../designs/schema.ts";
import { circuitSchema } from "../documents/circuit.ts";
import { experimentSchema } from "../documents/experiment.ts";
import { localeSchema } from "../documents/locale.ts";
import { logicSchema } from "../documents/logic.ts";
import { manifestSchema } from "../documents/manifest.ts";
import { mechanismSchema } from "../documents/mechanism.ts";
import { sceneSchema } from "../documents/scene.ts";
import { lessonSchema } from "../lesson/lesson.ts";
import { engineApiSchema } from "../protocol/messages.ts";
import type { JsonSchema } from "../protocol/platform.ts";

/** The schemas of the pack documents and of the engine protocol, by name. */
export const packSchemas: ReadonlyMap<string, JsonSchema> = new Map<string, JsonSchema>([
  ["manifest", manifestSchema],
  ["scene", sceneSchema],
  ["experiment", experimentSchema],
  ["locale", localeSchema],
  ["lesson", lessonSchema],
  ["circuit", circuitSchema],
  ["mechanism", mechanismSchema],
  ["logic", logicSchema],
  ["design", designSchema],
  ["engine-api", engineApiSchema],
]);

/** A copy of the named schema that the caller may keep and change. */
export function schemaByName(name: string): JsonSchema {
  const schema = packSchemas.get(name);
  if (schema === undefined) throw new Error(`unknown schema ${name}`);
  return structuredClone(schema);
}
