import type { DrcIssue } from "../../../../core/src/engines/pcb-design/issues.ts";
import type { PcbReason } from "../../../../core/src/engines/pcb-design/refusals.ts";
import { labText, labTexts } from "../../../i18n/labTexts.ts";
import { joinNames } from "../../../i18n/languageTags.ts";
import { reasonWriter } from "../reasons.ts";
import { rounded, wordValue } from "../words.ts";

export const pcbReasons = reasonWriter<PcbReason>({
  lockedPart: ({ part }, say, { name }) => say("pcbr_locked", { part: name("part", part) }),
  unusedSide: "pcbr_layer",
  lessonCopper: "pcbr_kept",
  maxCorners: "pcbr_corners",
});

/** The name of a value that the check of a board reports. */
export function pcbValueLabel(key: string, lang: string, netName: (id: string) => string): string {
  if (key.startsWith("issues:")) return labTexts.t(lang, `ic_${key.slice("issues:".length)}`);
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
    detail: detail === undefined ? "" : labTexts.t(lang, `pcbd_${detail}`, measured),
  });
}
