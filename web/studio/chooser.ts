import { html, render } from "lit-html";
import { labText } from "../i18n/labTexts.ts";
import { type StudioKey, studioText } from "../i18n/studioTexts.ts";
import { byId, setHidden } from "../page/dom.ts";
import { setButtonLabel } from "../tools/widgets/buttons.ts";
import { subjectArt } from "../tools/widgets/subjectArt.ts";
import { capital } from "./model/bilingual.ts";
import { type LessonKind, offeredKinds } from "./model/kindTable.ts";

const pictures = new Map(offeredKinds.map(({ kind, subject }) => [kind, subjectArt(subject)]));

/** Asks what the new lesson is about. Without an open lesson it is the page, else a dialog over it. */
export function showChooser(
  lang: string,
  asDialog: boolean,
  choose: (kind: LessonKind) => void,
): void {
  const chooser = byId("sChooser");
  const dialog = byId<HTMLDialogElement>("sChooserDlg");
  const box = chooser.querySelector(".cbox")!;
  const text = (key: StudioKey) => studioText(lang, key);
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
    offeredKinds.map(({ kind, subject }) => {
      const id = `sNew${capital(kind)}`;
      return html`<button id=${id} type="button"
        class=${`ckind d-${subject}`} aria-labelledby=${`${id}Name`}
        aria-describedby=${`${id}Note`} @click=${() => choose(kind)}>${pictures.get(kind)}
        <b class="kname" id=${`${id}Name`}>${labText(lang, `grp_${subject}`)}</b>
        <span class="knote" id=${`${id}Note`}>${text(`pick_${kind}`)}</span></button>`;
    }),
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
