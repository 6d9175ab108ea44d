import { expect, test } from "vitest";
import { textOfPorts } from "./portTexts.ts";

test.each([
  ["lbw_and", ["a"], "G (AND) needs 1 at every input, but A is 0."],
  ["lbw_and", ["a", "c"], "G (AND) needs 1 at every input, but A, C are 0."],
  ["lbw_or1", ["a", "b"], "G (OR): A, B are 1."],
  ["lbw_or", ["a", "b"], "G (OR): every input is 0."],
  ["lbi_unconnected_input", ["d", "clk"], "G: inputs D, C have no wire. Every input needs one."],
])("%s names the ports %j", (key, ports, text) => {
  expect(textOfPorts("en", key, ports, { part: "G", parts: "G" })).toBe(text);
});
