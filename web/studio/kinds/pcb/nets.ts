import type { PcbDesign } from "../../../../core/src/engines/pcb-design/document.ts";
import { padSign } from "../../../tools/design/pcb/pcbBoard.ts";
import type { LessonLanguage } from "../../model/bilingual.ts";
import { partName } from "../../model/design/pcb.ts";
import type { DesignNames } from "../../model/design/profile.ts";

// Edits of a board that change which pads belong together.

/** Puts a pad into a net, which is made if there is none of that id, and out of all others. */
export function setNet(design: PcbDesign, pad: string, id: string | undefined): void {
  for (const net of design.nets) net.pads = net.pads.filter(one => one !== pad);
  const joined = design.nets.find(one => one.id === id);
  if (joined) joined.pads.push(pad);
  else if (id !== undefined) design.nets.push({ id, nameKey: `net.${id}`, pads: [pad] });
  keepNets(design, ({ pads }) => pads.length > 0);
}

/** Drops the other nets. What was drawn for them stays, as copper of its own. */
export function keepNets(
  design: PcbDesign,
  keep: (net: PcbDesign["nets"][number]) => boolean,
): void {
  design.nets = design.nets.filter(keep);
  for (const trace of design.traces) {
    if (!design.nets.some(({ id }) => id === trace.net)) delete trace.net;
  }
}

export function removePart(design: PcbDesign, id: string): void {
  design.components = design.components.filter(one => one.id !== id);
  for (const net of design.nets) net.pads = net.pads.filter(pad => !pad.startsWith(`${id}.`));
  keepNets(design, ({ pads }) => pads.length > 0);
  design.footprints = design.footprints.filter(footprint =>
    design.components.some(one => one.footprint === footprint.id),
  );
}

/** A pad as the drawing shows it, with its part: "R1.2" or "Battery +". */
export function padName(
  { components }: Pick<PcbDesign, "components">,
  pad: string,
  names: DesignNames | undefined,
  language: LessonLanguage,
): string {
  const [part = "", own = ""] = pad.split(".");
  const sign = padSign(own);
  return `${partName(components, part, names)[language]}${sign === own ? "." : " "}${sign}`;
}
