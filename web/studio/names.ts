import type { FormContext } from "./form/context.ts";
import { contentLanguage, firstWritten } from "./model/bilingual.ts";

/** An example or a challenge of a circuit lesson as its author knows it: by its title or its number. */
function nameIn(form: FormContext, list: "examples" | "challenges", id: string): string {
  const { draft, lang } = form;
  const index = draft[list].findIndex(item => item.id === id);
  const title = draft[list][index]?.title;
  const languages = [contentLanguage(lang), draft.langs[0] ?? "en"];
  const word = form.text(list === "examples" ? "example" : "challenge");
  return firstWritten(title, languages) || `${word} ${index + 1}`;
}

export const exampleName = (form: FormContext, id: string) => nameIn(form, "examples", id);
export const challengeName = (form: FormContext, id: string) => nameIn(form, "challenges", id);
