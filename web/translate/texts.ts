import { autonymOf, isolateDirection, isRightToLeft } from "../i18n/languageTags.ts";
import { studioTexts } from "../i18n/studioTexts.ts";
import type { TextParameters } from "../i18n/textCatalog.ts";
import { isNativeApp } from "../platform/index.ts";

/** A text of this page. An application on a device has no browser to speak of. */
export function workbenchText(tag: string, key: string, parameters: TextParameters = {}): string {
  const text = studioTexts.t(tag, key, parameters);
  if (!isNativeApp()) return text;
  return text
    .replaceAll("this browser", "this device")
    .replaceAll("This browser", "This device")
    .replaceAll("этом браузере", "этом устройстве");
}

/** A language's own name for a text in `lang`, which a name in the other direction would turn round. */
export function languageLabel(lang: string, tag: string): string {
  const name = autonymOf(tag);
  return isRightToLeft(tag) === isRightToLeft(lang) ? name : isolateDirection(name);
}
