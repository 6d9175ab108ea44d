/** The kinds of issues, in the order in which the author reads them. */
export const issueCategories = [
  "info",
  "texts",
  "references",
  "values",
  "experiment",
  "engine",
  "tasks",
  "other",
] as const;
export type IssueCategory = (typeof issueCategories)[number];

/** How the codes of each category begin; the first category that fits has the code. */
const beginnings: [IssueCategory, string][] = [
  ["info", "id_invalid version_invalid license_invalid authors_invalid no_author langs_invalid"],
  ["texts", "text_ kept_untranslated placeholder_ note_ key_conflict no_goals"],
  [
    "references",
    "task_unknown_quantity condition_metric dmeasure_missing dparam_missing measure_part_missing " +
      "param_part_missing dgoal_unknown measure_duplicate asset_missing",
  ],
  [
    "experiment",
    "exp_no_ exp_missing exp_empty case_no_expected case_value_range tasks_need_studio_experiment",
  ],
  [
    "values",
    "range_invalid value_range choice_options options_ dparam_default dparam_refused dparam_fixed param_default " +
      "default_ " +
      "param_control mech_ kin_run logic_period logic_wait logic_change logic_switch board_ " +
      "part_count condition_value too_many drun_range drun_max",
  ],
  [
    "engine",
    "engine_ part_not_in_engine design_refused kin_assembly kin_corner kin_mechanism " +
      "logic_circuit exp_ case_run_failed case_mismatch inspect_failed kept_switch_fault",
  ],
  [
    "tasks",
    "dsolution_ dchallenge_ challenge_ editor_ kin_solution kin_start kin_no_parts logic_solution " +
      "logic_start example_ initial_ task_ builder_off no_battery no_challenges pcb_start_faults",
  ],
];

export function issueCategory(code: string): IssueCategory {
  const found = beginnings.find(([, starts]) =>
    starts.split(" ").some(start => code.startsWith(start)),
  );
  return found?.[0] ?? "other";
}
