import { html, render } from "lit-html";
import { labText } from "../i18n/labTexts.ts";
import { studioText } from "../i18n/studioTexts.ts";
import { byId, setHidden } from "../page/dom.ts";
import { setButtonLabel } from "../tools/widgets/buttons.ts";
import { subjectArt } from "../tools/widgets/subjectArt.ts";
import type { LessonKind } from "./model/kinds.ts";

/** The kinds in the order in which authors choose: the ends of their buttons' ids, and their subjects. */
const offeredKinds: readonly [LessonKind, suffix: string, subject: string][] = [
  ["electrical", "Electrical", "circuits"],
  ["mechanical", "Mechanical", "mechanics"],
  ["structure", "Structure", "structures"],
  ["program", "Program", "automation"],
  ["robot", "Robot", "robotics"],
  ["pcb", "Pcb", "pcb"],
  ["kinematics", "Kinematics", "mechanisms"],
  ["logic", "Logic", "logic"],
  ["thermal", "Thermal", "thermal"],
  ["optics", "Optics", "optics"],
  ["fluid", "Fluid", "fluids"],
  ["control", "Control", "control"],
];
const pictures = new Map(offeredKinds.map(([, , subject]) => [subject, subjectArt(subject)]));

/** Asks what the new lesson is about. Without an open lesson it is the page, else a dialog over it. */
export function showChooser(
  lang: string,
  asDialog: boolean,
  choose: (kind: LessonKind) => void,
): void {
  const chooser = byId("sChooser");
  const dialog = byId<HTMLDialogElement>("sChooserDlg");
  const box = chooser.querySelector(".cbox")!;
  const text = (key: string) => studioText(lang, key);
  chooser.classList.toggle("page", !asDialog);
  if (asDialog) {
    box.removeAttribute("role");
    if (chooser.parentElement !== dialog) dialog.append(chooser);
    if (!dialog.open) dialog.showModal();
  } else {
    box.setAttribute("role", "main");
    if (dialog.open) dialog.close();
    if (chooser.parentElement === dialog) dialog.before(chooser);
  }
  byId("sChooserTitle").textContent = text("startTitle");
  byId("sChooserLead").textContent = text("startLead");
  render(
    offeredKinds.map(
      ([kind, suffix, subject]) => html`<button id=${`sNew${suffix}`} type="button"
        class=${`ckind d-${subject}`} aria-labelledby=${`sNew${suffix}Name`}
        aria-describedby=${`sNew${suffix}Note`} @click=${() => choose(kind)}>${pictures.get(subject)}
        <b class="kname" id=${`sNew${suffix}Name`}>${labText(lang, `grp_${subject}`)}</b>
        <span class="knote" id=${`sNew${suffix}Note`}>${text(`pick_${kind}`)}</span></button>`,
    ),
    chooser.querySelector<HTMLElement>(".ckinds")!,
  );
  setButtonLabel(byId("sStartOpen"), text("startOpen"));
  setButtonLabel(byId("sStartDrafts"), text("drafts"));
  setButtonLabel(byId("sChooserCancel"), text("cancel"));
  setHidden(byId("sChooserCancel"), !asDialog);
  setHidden(chooser, false);
}

export function hideChooser(): void {
  setHidden(byId("sChooser"), true);
  const dialog = byId<HTMLDialogElement>("sChooserDlg");
  if (dialog.open) dialog.close();
}
