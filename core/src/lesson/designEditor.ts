import { designForms } from "../designs/forms.ts";
import { designKindNames } from "../designs/installed.ts";
import type { DesignKind, EditorOptionsOf } from "../designs/kinds.ts";
import {
  atLeast,
  choice,
  closed,
  listOf,
  type Members,
  number,
  ref,
  text,
  valueKeyPattern,
} from "../documents/common.ts";
import type { JsonSchema } from "../protocol/platform.ts";

/** Lets the learner edit the pack's design, within the options of its kind. */
export type DesignEditorTask = DesignEditorFrame & { [Kind in DesignKind]?: EditorOptionsOf[Kind] };

interface DesignEditorFrame {
  /** Also the name of the one member that holds the kind's options. */
  kind: DesignKind;
  challenges: DesignChallenge[];
  /** Where the learner starts, if not from the pack's design as it is. */
  start?: DesignPatch;
}

export interface DesignChallenge {
  id: string;
  titleKey: string;
  textKey: string;
  hintKey?: string;
  /** All must hold. */
  goals: DesignGoal[];
  /** Never shown; proves that the task can be met. */
  solution: DesignPatch;
}

/** Compares a value that the design's engine reports with a number. */
export interface DesignGoal {
  /** A value's name, or "name:object". */
  key: string;
  op: "eq" | "ne" | "lt" | "le" | "gt" | "ge";
  value: number;
  /** A difference up to this counts as equal; 1e-9 when absent. */
  tolerance?: number;
}

/** Top-level members that replace the design's own as a whole. */
export type DesignPatch = Record<string, unknown>;

const id = ref("id");
const key = ref("localeKey");

/** The definitions of the lesson schema that its design editor needs. */
export const designEditorDefinitions: Members = {
  designEditor: closed(
    { kind: choice(...designKindNames), challenges: listOf(ref("designChallenge"), 1, 8) },
    {
      start: ref("designPatch"),
      ...Object.fromEntries(designKindNames.map(kind => [kind, ref(`${kind}Editor`)])),
    },
  ),
  designGoal: closed(
    {
      key: text(140, valueKeyPattern),
      op: choice("eq", "ne", "lt", "le", "gt", "ge"),
      value: number,
    },
    { tolerance: atLeast(0) },
  ),
  designChallenge: closed(
    {
      id,
      titleKey: key,
      textKey: key,
      goals: listOf(ref("designGoal"), 1, 8),
      solution: ref("designPatch"),
    },
    { hintKey: key },
  ),
  // the patched design is validated as a whole, so the members are hardly checked here
  designPatch: { ...(closed({}, patchMembers()) as object), minProperties: 1 },
  ...Object.assign({}, ...Object.values(designForms).map(({ editing }) => editing.schema)),
};

/**
 * The members that patches of any kind may have. Where two kinds have different forms of one name,
 * both are allowed; of two lists that differ only in their length, the longer.
 */
function patchMembers(): Members {
  // told apart by their JSON text, since a refusal by two forms only says that neither matches
  const forms = new Map<string, Map<string, JsonSchema>>();
  for (const { editing } of Object.values(designForms)) {
    for (const [member, form] of Object.entries(editing.patch)) {
      const known = new Map(forms.get(member));
      const text = JSON.stringify(form, (key, value) => (key === "maxItems" ? undefined : value));
      const alike = known.get(text);
      if (!alike || longest(form) > longest(alike)) known.set(text, form);
      forms.set(member, known);
    }
  }
  return Object.fromEntries(
    Array.from(forms, ([member, different]) => {
      const [first = {}, ...others] = different.values();
      return [member, others.length === 0 ? first : { anyOf: [first, ...others] }];
    }),
  );
}

function longest(list: JsonSchema): number {
  return typeof list === "object" ? Number(list.maxItems) : 0;
}
