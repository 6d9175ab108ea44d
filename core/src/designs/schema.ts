import { documentSchema, ref, shared } from "../documents/common.ts";
import { designForms } from "./forms.ts";
import { designKindNames } from "./installed.ts";

export const designSchema = documentSchema(
  "design",
  "VORNALIS engineering design (format 0.6)",
  { oneOf: designKindNames.map(ref) },
  {
    id: shared.id,
    localeKey: shared.localeKey,
    paramRef: shared.paramRef,
    num: shared.num,
    ...Object.assign({}, ...Object.values(designForms).map(({ schema }) => schema)),
  },
);
