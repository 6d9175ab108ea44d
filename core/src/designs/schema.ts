import { documentSchema, ref, shared } from "../documents/common.ts";
import { designKindNames, designKinds } from "./kinds.ts";

export const designSchema = documentSchema(
  "design",
  "VORNALIS engineering design (format 0.6)",
  { oneOf: designKindNames.map(ref) },
  {
    id: shared.id,
    localeKey: shared.localeKey,
    paramRef: shared.paramRef,
    num: shared.num,
    ...Object.assign({}, ...Array.from(designKinds.values(), ({ schema }) => schema)),
  },
);
