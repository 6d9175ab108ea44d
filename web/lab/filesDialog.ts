import { byId } from "../page/dom.ts";
import type { LabApp } from "./app.ts";

/** Opens the files dialog, at one of its cards if asked. */
export function openFiles(app: LabApp, section?: string): void {
  const dialog = byId<HTMLDialogElement>("filesDialog");
  if (!dialog.open) dialog.showModal();
  if (section !== undefined) {
    const card = byId<HTMLDetailsElement>(section);
    card.open = true;
    card.scrollIntoView({ block: "nearest" });
    card.querySelector("summary")?.focus();
  }
  void app.offline?.render();
}
