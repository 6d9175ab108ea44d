import { expect, test } from "vitest";
import { plainLabel, resultsTable } from "./resultsTable.ts";

test("the table is what spreadsheets read as text and numbers, never as formulas", () => {
  const table = resultsTable([
    ["lesson", "id", plainLabel('=HYPERLINK("x")'), "a@1"],
    ["parameter", "r", 'Length, "long"', -1e-7, "m"],
    ["measurement", "v", "Speed", undefined, "m/s", "-"],
  ]);
  expect(table).toBe(
    [
      "\uFEFFkind,name,label,value,unit,shown",
      `lesson,id,"'=HYPERLINK(""x"")",a@1,,`,
      'parameter,r,"Length, ""long""",-1e-7,m,',
      "measurement,v,Speed,,m/s,-",
      "",
    ].join("\r\n"),
  );
});
