import { type LabKey, labTexts } from "../../../i18n/labTexts.ts";
import { joinNames } from "../../../i18n/languageTags.ts";

const portLetters: ReadonlyMap<string, string> = new Map([
  ["a", "A"],
  ["b", "B"],
  ["c", "C"],
  ["d", "D"],
  ["clk", "C"],
  ["q", "Q"],
  ["nq", "Q̄"],
  ["y", "Y"],
]);

export const portLetter = (port: string) => portLetters.get(port) ?? port;

/** The texts that say something else of several ports than of one. */
const ofSeveral: ReadonlyMap<string, LabKey> = new Map([
  ["lbi_unconnected_input", "lbi_unconnected_inputs"],
  ["lbw_and", "lbw_and_ports"],
  ["lbw_or1", "lbw_or1_ports"],
]);

/** One of the Lab's texts about a part's ports, which it names by their letters unless told otherwise. */
export function textOfPorts(
  lang: string,
  key: string,
  ports: readonly string[],
  vars: Record<string, string | number>,
  nameOf: (port: string) => string = portLetter,
): string {
  const worded = (ports.length > 1 && ofSeveral.get(key)) || key;
  return labTexts.t(lang, worded, { ...vars, ports: joinNames(lang, ports.map(nameOf)) });
}
