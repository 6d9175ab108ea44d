import type { DrcIssue } from "../../../../core/src/engines/pcb-design/issues.ts";
import { labText } from "../../../i18n/labTexts.ts";
import { joinNames } from "../../../i18n/languageTags.ts";
import { type RefusalWords, rounded, wordValue } from "../words.ts";

/** Texts for refusals of the board rules. */
export const pcbRefusals: readonly RefusalWords[] = [
  {
    pattern: /component '(?<part>[a-z0-9_]+)' is locked/,
    key: "pcbr_locked",
    names: { part: "part" },
  },
  { pattern: /is on the (top|bottom) layer, which this task does not use/, key: "pcbr_layer" },
  { pattern: /(trace|via) '[a-z0-9_]+' cannot be removed in this task/, key: "pcbr_kept" },
  { pattern: /more than \d+ points in a trace/, key: "pcbr_corners" },
  // the schema's message for a list that is too long
  { pattern: /more than \d+ |no alternative of oneOf matches/, key: "pcbr_full" },
];

/** The name of a value that the check of a board reports. */
export function pcbValueLabel(key: string, lang: string, netName: (id: string) => string): string {
  if (key.startsWith("issues:")) return labText(lang, `ic_${key.slice("issues:".length)}`);
  const ofNet = (textKey: string) => ({ key: textKey, param: "net", name: netName });
  return wordValue(
    key,
    lang,
    new Map([
      ["net_routed", ofNet("dv_net_routed")],
      ["net_length", ofNet("dv_net_length")],
    ]),
  );
}

/** Says what the check has found; `objectName` names copper and components by their references. */
export function pcbIssueText(
  { code, objects, nets, value = 0, limit = 0, detail }: DrcIssue,
  lang: string,
  objectName: (ref: string) => string,
  netName: (id: string) => string,
): string {
  const measured = { value: rounded(value), limit: rounded(limit) };
  return labText(lang, `drc_${code}`, {
    ...measured,
    objects: objects.map(objectName).join(" / "),
    nets: joinNames(lang, nets.map(netName)),
    detail: detail === undefined ? "" : labText(lang, `pcbd_${detail}`, measured),
  });
}
