import { html, nothing, render } from "lit-html";
import { packText } from "../../../core/src/lesson/pack.ts";
import type { RunState } from "../../../core/src/run/session.ts";
import { labText, labTexts } from "../../i18n/labTexts.ts";
import { byId, setHidden } from "../../page/dom.ts";
import type { LabApp } from "../app.ts";

/** The phases of an experiment, in the order in which a learner goes through them. */
export const flowPhases = ["imagine", "build", "run", "explore", "fix"] as const;
export type FlowPhase = (typeof flowPhases)[number];

/** What decides where the learner is and what there is to do next. */
export interface FlowFacts {
  building: boolean;
  run: RunState;
  /** The learner has changed something since the lesson was opened. */
  changed: boolean;
  /** There is something to discuss even without a finished run. */
  result: boolean;
  /** What has to be put right. */
  fix: string;
  /** While building: the first challenge that the learner hasn't met alone. */
  task?: string;
  /** Challenges met alone, and all of them. */
  done: number;
  total: number;
  /** In a guided lesson: the names of what can be changed and of what is measured, as one text. */
  change: string;
  watch: string;
}

/** A text of the strip and what it is filled with. */
export interface FlowMessage {
  key: string;
  vars: Record<string, string | number>;
}

export function flowPhase({ run, fix, result, changed }: FlowFacts): FlowPhase {
  if (run === "running") return "run";
  if (fix !== "") return "fix";
  if (result || run === "stopped") return "explore";
  return changed ? "build" : "imagine";
}

export function flowMessage(phase: FlowPhase, facts: FlowFacts): FlowMessage {
  const { building, task, done, total, change, watch, fix } = facts;
  const message = (key: string, vars: FlowMessage["vars"] = {}) => ({ key: `flow_${key}`, vars });
  switch (phase) {
    case "imagine":
      if (!building) return message(change ? "imagineGuided" : "imagineWatch", { change, watch });
      return task === undefined ? message("imagineFree") : message("imagineTask", { task });
    case "build":
      if (!building) return message("buildGuided");
      return task === undefined ? message("buildFree") : message("buildTask", { task });
    case "run":
      return watch ? message("runWatch", { watch }) : message("run");
    case "explore":
      if (!building) return message("exploreGuided");
      if (task !== undefined) return message("exploreTask", { task });
      if (total === 0) return message("explore");
      return message(total === 1 ? "oneDone" : "allDone", { done, total });
    case "fix":
      return message("fix", { why: fix });
  }
}

/** Where the learner is, and the text that says what to do there. */
export function flowNow(app: LabApp): ({ phase: FlowPhase } & FlowMessage) | null {
  const facts = flowFacts(app);
  if (!facts) return null;
  const phase = flowPhase(facts);
  return { phase, ...flowMessage(phase, facts) };
}

function flowFacts(app: LabApp): FlowFacts | null {
  const { pack, lang, session, said } = app;
  const { controls, measured } = app.panel;
  if (!pack) return null;
  const refused = said.refused ? said.text : "";
  const editor = app.building ? app.editor : undefined;
  const common = { run: session?.state ?? "idle", building: editor !== undefined } as const;
  if (!editor) {
    return {
      ...common,
      changed: changedExperiment(app),
      result: false,
      fix: refused,
      done: 0,
      total: 0,
      change: listed(
        lang,
        controls.map(control => control.label),
      ),
      watch: listed(
        lang,
        measured.map(row => row.label),
      ),
    };
  }
  const { model } = editor;
  const { challenges } = editor.spec;
  const states = new Map(Object.entries(editor.challenges));
  const open = challenges.filter(({ id }) => states.get(id)?.assisted !== false);
  return {
    ...common,
    changed: model.canUndo || Boolean(model.fromExample),
    result: editor.hasResults,
    fix: refused || (editor.openReason ?? ""),
    ...(open[0] && { task: packText(pack, open[0].titleKey, lang) }),
    done: challenges.length - open.length,
    total: challenges.length,
    change: "",
    watch: "",
  };
}

/** Whether the experiment is another than its author's. */
export function changedExperiment({ fromCase, edits, pack, params }: LabApp): boolean {
  if (fromCase !== undefined || Object.keys(edits).length > 0) return true;
  return pack?.experiment.parameters.some(p => params[p.id] !== p.default) ?? false;
}

let lists: { lang: string; format(items: string[]): string } | undefined;

/** "a, b and c", as the language writes it. */
function listed(lang: string, items: string[]): string {
  if (lists?.lang !== lang) lists = { lang, format: listFormat(labTexts.shownLanguage(lang)) };
  // a label may be a question: "How fast?"
  return lists.format(items.map(item => item.replace(/[?؟.]$/, "")));
}

function listFormat(lang: string): (items: string[]) => string {
  try {
    const format = new Intl.ListFormat(lang, { style: "long", type: "conjunction" });
    return items => format.format(items);
  } catch {
    return items => items.join(", ");
  }
}

/** Shows the phases over the stage, with a hint for the one that the learner is in. */
export function renderFlow(app: LabApp): void {
  const { lang } = app;
  const now = flowNow(app);
  const hint = now ? labText(lang, now.key, now.vars) : "";
  const shown = now ? [lang, now.phase, hint].join("|") : "";
  if (app.panel.shown.get("flow") === shown) return;
  app.panel.shown.set("flow", shown);

  const list = byId("flow");
  setHidden(list, !now);
  setHidden(byId("flowHint"), !now);
  render(hint, byId("flowHint"));
  if (!now) return;
  list.ariaLabel = labText(lang, "flow_label");
  list.dataset.phase = now.phase;
  render(
    flowPhases.map((phase, i) => {
      const current = phase === now.phase;
      return html`<li data-ph=${phase} class=${current ? "now" : ""}
        aria-current=${current ? "step" : nothing}
      ><span class="ph-n">${i + 1}.</span> <span class="ph-name">${labText(lang, `ph_${phase}`)}</span></li>`;
    }),
    list,
  );
}
