import { html, nothing, render } from "lit-html";
import type { LabKey } from "./labTexts.ts";
import { labText, labTexts } from "./labTexts.ts";
import {
  automatic,
  detectLanguage,
  foldForSearch,
  languageName,
  translationStatusLabel,
} from "./languageChoice.ts";
import {
  appSourceLanguage,
  autonymOf,
  type Direction,
  knownLanguages,
  textDirection,
} from "./languageTags.ts";
import { focusWithoutKeyboard } from "./screenKeyboard.ts";

export interface LanguageDialogOptions {
  /** The texts whose translation status the entries show. */
  namespace: "lab" | "studio";
  lang(): string;
  /** The choice that the page follows: `auto` or a tag. */
  choice(): string;
  /** Saves the choice and shows the page in it. */
  choose(choice: string): Promise<void>;
  /** Gets the focus back when the dialog closes. */
  opener: HTMLElement;
  /** Whether to invite the reader to translate. */
  helpLink: boolean;
}

interface LanguageOption {
  choice: string;
  name: string;
  detail: string;
  search: string;
  lang?: string;
  dir?: Direction;
}

/**
 * The choices of the dialog. They are sorted only when it opens, because `localeCompare` is slow to
 * load.
 */
function offeredChoices(): string[] {
  const others = knownLanguages
    .filter(({ tag }) => tag !== appSourceLanguage)
    .sort((a, b) => a.english.localeCompare(b.english, "en"));
  return [automatic, appSourceLanguage, ...others.map(({ tag }) => tag)];
}

/** Lets the reader choose the page's language. The dialog stays open and switches to it. */
export function openLanguageDialog(options: LanguageDialogOptions): HTMLDialogElement {
  document.getElementById("langDialog")?.remove();
  const dialog = document.createElement("dialog");
  dialog.id = "langDialog";
  dialog.className = "langdlg";
  dialog.setAttribute("aria-labelledby", "langTitle");

  const choices = offeredChoices();
  let query = "";
  let applying: string | undefined;
  let changed = false;
  let closed = false;

  function draw(): void {
    const lang = options.lang();
    const text = (key: LabKey) => labText(lang, key);
    const stored = options.choice();
    const entries = choices.map(choice => languageOption(choice, lang, options.namespace));
    const found = (entry: LanguageOption) => entry.search.includes(query);
    const said = changed ? announcement(lang, options.namespace) : undefined;
    render(
      html`
        <h2 id="langTitle">${text("langTitle")}</h2>
        <input id="langSearch" type="search" autocomplete="off" spellcheck="false"
          placeholder=${text("langSearch")} aria-label=${text("langSearch")}
          @input=${search} @keydown=${leaveSearch}>
        <div id="langList" role="group" aria-labelledby="langTitle" @keydown=${moveInList}>
          ${entries.map(
            entry => html`<button type="button" class="langopt" data-choice=${entry.choice}
              data-search=${entry.search} aria-pressed=${entry.choice === stored}
              aria-busy=${entry.choice === applying ? "true" : nothing}
              ?hidden=${!found(entry)} @click=${() => apply(entry.choice)}
            ><span class="lname" lang=${entry.lang ?? nothing} dir=${entry.dir ?? nothing}
            >${entry.name}</span><span class="lmeta">${entry.detail}</span></button>`,
          )}
        </div>
        <p id="langNone" class="note" ?hidden=${entries.some(found)}>${text("langNone")}</p>
        <p id="langNote" class="note">${text("langNote")}</p>
        ${
          options.helpLink
            ? html`<a id="langHelp" href="translate.html">${text("langHelp")}</a>`
            : nothing
        }
        <button id="langDone" type="button" class="btn primary" @click=${close}>${text("langDone")}</button>
        <div id="langLive" class="visually-hidden" role="status" aria-live="polite"
          lang=${said?.lang ?? nothing} dir=${said?.dir ?? nothing}>${said?.text}</div>
      `,
      dialog,
    );
  }

  function search(event: Event): void {
    query = foldForSearch((event.target as HTMLInputElement).value.trim());
    draw();
  }

  const visibleEntries = () => [...dialog.querySelectorAll<HTMLElement>(".langopt:not([hidden])")];

  function leaveSearch(event: KeyboardEvent): void {
    // in Safari an empty search field keeps the Escape key from the dialog
    const leaves = event.key === "Escape" && (event.target as HTMLInputElement).value === "";
    if (!leaves && event.key !== "ArrowDown") return;
    event.preventDefault();
    if (leaves) close();
    else visibleEntries()[0]?.focus();
  }

  function moveInList(event: KeyboardEvent): void {
    const entries = visibleEntries();
    const last = entries.length - 1;
    const at = entries.indexOf(document.activeElement as HTMLElement);
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: last }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    entries[Math.min(Math.max(next, 0), last)]?.focus();
  }

  async function apply(choice: string): Promise<void> {
    // Otherwise the first choice could finish loading after a second one and replace it.
    if (applying !== undefined) return;
    applying = choice;
    draw();
    try {
      await options.choose(choice);
      changed = true;
      dialog.dataset.applied = choice;
    } finally {
      applying = undefined;
      draw();
    }
  }

  function close(): void {
    if (closed) return;
    closed = true;
    if (dialog.open) dialog.close();
    dialog.remove();
    options.opener.focus();
  }

  dialog.addEventListener("cancel", event => {
    event.preventDefault();
    close();
  });
  dialog.addEventListener("close", close);

  draw();
  document.body.append(dialog);
  dialog.showModal();
  const searchField = dialog.querySelector<HTMLInputElement>("#langSearch");
  if (searchField) focusWithoutKeyboard(searchField);
  return dialog;
}

function languageOption(choice: string, lang: string, namespace: string): LanguageOption {
  if (choice === automatic) {
    const device = detectLanguage();
    const name = labText(lang, "langAuto");
    const state = translationStatusLabel(lang, device, namespace);
    return {
      choice,
      name,
      detail: labText(lang, "langAutoNow", { name: autonymOf(device), state }),
      search: `${foldForSearch(name)} ${automatic} ${device}`,
    };
  }
  const autonym = autonymOf(choice);
  const name = languageName(lang, choice);
  const state = translationStatusLabel(lang, choice, namespace);
  // compared without case, because many languages write their own name in lower case
  const isOwnName = name.toLowerCase() === autonym.toLowerCase();
  const english = knownLanguages.find(({ tag }) => tag === choice)?.english ?? "";
  return {
    choice,
    name: autonym,
    detail: isOwnName ? state : `${name} - ${state}`,
    search: foldForSearch([autonym, english, name, choice].join(" ")),
    lang: choice,
    dir: textDirection(choice),
  };
}

function announcement(lang: string, namespace: string) {
  const from = labTexts.lookup(lang, "langChanged")?.from ?? appSourceLanguage;
  const state = translationStatusLabel(lang, lang, namespace);
  return {
    lang: from,
    dir: textDirection(from),
    text: labText(lang, "langChanged", { name: autonymOf(lang), state }),
  };
}
