/*
 * Runs the command's functions in this process and judges them by their exit codes, the lines they
 * print and the files they leave. The inputs are small sample packs and copies of the repository's
 * real lessons, which the tests spoil in one place and then check or build. Copies and output lie
 * in one temporary folder that the tests share until the end, so each test must use names of its
 * own there.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { samplePack } from "../testing/samplePack.ts";
import { buildLibrary, runVornpack } from "./vornpack.ts";

const lessons = fileURLToPath(new URL("../../../lessons", import.meta.url));
const folder = mkdtempSync(join(tmpdir(), "vornpack-"));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * The mock looks this variable up at each call, so a test may assign a new array midway to forget
 * the lines printed so far.
 */
let lines: string[];
beforeEach(() => {
  lines = [];
  vi.spyOn(console, "log").mockImplementation(line => lines.push(line));
});

/**
 * Returns the full path, ready to be an argument of the command. A folder within the name must
 * exist already, since writing a file doesn't create it.
 */
const file = (name: string, content: string | Uint8Array) => {
  writeFileSync(join(folder, name), content);
  return join(folder, name);
};

test("checks every file it is given and tells what is wrong with each", () => {
  const sound = file("sound.vornpack", samplePack());
  const broken = samplePack(pack => {
    pack.documents.scene.bodies[0].mass.$param = "weight";
  });
  // This pack is well formed, and only replaying its case shows the fault: the engine reaches
  // about 4.9, which is further from 5 than the allowed 0.005.
  const mistaken = samplePack(({ documents }) => {
    documents.experiment.expected[0].outcomes[0].value = 5;
  });
  // the engine knows boxes only
  const unstartable = samplePack(({ documents }) => {
    documents.scene.bodies[0].colliders[0].shape = { type: "sphere", radius: 1 };
  });
  // The count spans both arguments, a packed file and a source folder. It includes a cases line
  // for each, but no texts line, because that stage is printed only when it fails.
  expect(runVornpack(["check", sound, join(lessons, "mechanics/inclined-plane")])).toBe(0);
  expect(lines.filter(line => line.startsWith("  ok"))).toHaveLength(16);

  // Printed raw, this name would clear the terminal and start a line that looks like a passed
  // stage. The first pattern below expects the escape and the line break as visible codes.
  const forged = samplePack(({ documents }) => {
    documents.scene["\u001b[2J\n  ok"] = 1;
  });
  // The paths fail at different depths. "text" is turned away for not starting with PK, while
  // "cut" keeps that start and gets as far as the archive reader.
  const faults: [path: string, line: RegExp][] = [
    [file("forged", forged), /unknown property '\\u001b\[2J\\u000a {2}ok'/],
    [join(folder, "nowhere"), /no such file/],
    [folder, /a folder/],
    [file("empty", ""), /empty/],
    [file("text", "hello"), /not a ZIP archive/],
    [file("cut", samplePack().subarray(0, 900)), /^ {10}ZIP_CORRUPT: /],
    [file("broken", broken), /^ {10}PARAM_UNDECLARED: .*weight.* \(at scene#/],
    [file("mistaken", mistaken), /^ {10}case 'half_second': speed is 4\.9\d*, not 5 ± 0\.005/],
    [file("unstartable", unstartable), /^ {10}the lesson cannot start: ENGINE_UNSUPPORTED_/],
  ];
  for (const [path, line] of faults) {
    lines = [];
    // The sound pack comes second to show that a bad file neither stops the run nor has its exit
    // code covered up by a later success.
    expect(runVornpack(["check", path, sound])).toBe(1);
    expect(lines).toContainEqual(expect.stringMatching(line));
    expect(lines.at(-1)).toMatch(/^ {2}ok {6}cases/);
  }
});

test("a lesson's texts keep a number and its unit on one line", () => {
  const library = join(folder, "source");
  for (const part of ["common", "mechanics/direction.json", "mechanics/inclined-plane"]) {
    cpSync(join(lessons, part), join(library, part), { recursive: true });
  }
  const lesson = join(library, "mechanics/inclined-plane");
  const texts = join(lesson, "locales/ru.json");
  const spoilt = JSON.parse(readFileSync(texts, "utf8"));
  // Two of the four places are faults. The no-break space before "кг" is right, and "3 самоката"
  // passes because the unit "с" must not be followed by a letter. "{way} м" counts, since a
  // closing brace may stand for a number.
  spoilt["pack.title"] = "5 см, 12\u00a0кг и 3 самоката, {way} м";
  writeFileSync(texts, JSON.stringify(spoilt));
  expect(runVornpack(["check", lesson])).toBe(1);
  // With the heading as the third line from the end, exactly two places were found.
  expect(lines.slice(-3)).toEqual([
    "  failed  texts",
    "          needs a no-break space (\\u00a0): ru pack.title: 5 см",
    "          needs a no-break space (\\u00a0): ru pack.title: {way} м",
  ]);
});

// The `never` parameter lets each row declare the shape of the document it spoils. The last column
// is the final line printed, where the most specific detail stands.
test.each<[fault: string, document: string, spoil: (document: never) => void, line: string]>([
  [
    "a misspelt member",
    "design.json",
    ({ bodies }: { bodies: object[] }) => Object.assign(bodies[0]!, { mas: 1 }),
    "          unknown property 'mas' (at design/design.json#/bodies/0/mas)",
  ],
  [
    "an item that is none",
    "experiment.json",
    ({ expected }: { expected: unknown[] }) => expected.push(null),
    "  failed  'expected' must be a list of objects [experiment.json]",
  ],
  [
    "texts under other names than the lesson's",
    "locales/en.json",
    (texts: Record<string, string>) => {
      // One text is renamed and another removed, so a single message has to name two missing keys
      // and one unused key.
      texts["meas.naked"] = "Without a sock";
      delete texts["meas.bare"];
      delete texts["case.thin"];
    },
    "  failed  missing texts: meas.bare, case.thin; texts that are used nowhere: meas.naked [locales/en.json]",
  ],
  [
    "a slider that reaches further than the engine",
    "experiment.json",
    ({ parameters }: { parameters: object[] }) => Object.assign(parameters[1]!, { max: 2000 }),
    "          the lesson cannot start with 'room' = 2000: ENGINE_INVALID_DESIGN: " +
      "the surroundings need a temperature of -100 to 1000 degC [design/ambient] " +
      "('room' may go from 0 to 1000 degC)",
  ],
])("tells an author about %s", (_, document, spoil, line) => {
  // Each row gets a fresh folder, so the damage of one doesn't reach the next.
  const library = mkdtempSync(join(folder, "spoilt"));
  for (const part of ["common", "thermal/direction.json", "thermal/thermal-cup"]) {
    cpSync(join(lessons, part), join(library, part), { recursive: true });
  }
  const lesson = join(library, "thermal/thermal-cup");
  const path = join(lesson, document);
  const content = JSON.parse(readFileSync(path, "utf8"));
  // The document is changed in place, and whatever the function returns is ignored.
  spoil(content as never);
  writeFileSync(path, JSON.stringify(content));
  expect(runVornpack(["check", lesson])).toBe(1);
  expect(lines.at(-1)).toBe(line);
});

test("the lesson in the README is whole", () => {
  const library = join(folder, "described");
  cpSync(join(lessons, "common"), join(library, "common"), { recursive: true });
  const lesson = join(library, "automation/door-bell");
  mkdirSync(join(lesson, "locales"), { recursive: true });
  cpSync(join(lessons, "automation/direction.json"), join(library, "automation/direction.json"));
  const readme = readFileSync(join(lessons, "README.md"), "utf8");
  // Takes a path in backticks on its own line, a blank line and a JSON block, which ends at the
  // next backtick. If nothing matched, there would be no pack.json and the check would fail, so
  // the test can't pass on an empty lesson.
  for (const [, name, content] of readme.matchAll(/^`([\w/]+\.json)`\n\n```json\n([^`]+)/gm)) {
    writeFileSync(join(lesson, name!), content!);
  }
  expect(runVornpack(["check", lesson])).toBe(0);
});

test("says in one line what is wrong with its arguments", () => {
  const said = vi.spyOn(console, "error").mockImplementation(() => {});
  const misuses = [["bild"], ["check"], ["build", "a", "b"], ["build", "--help"]];
  expect(misuses.map(runVornpack)).toEqual([2, 2, 2, 2]);
  // The usage text follows each message, so only the first lines are compared.
  expect(said.mock.calls.map(([text]) => text.split("\n")[0])).toEqual([
    "there is no command 'bild'",
    "name the lesson to check",
    "the packs are built into one folder",
    "there is no option '--help'",
  ]);
  // The arguments are well formed here, so the exit code is 1, not the 2 of a misuse. The fault is
  // the only line, which shows that no lesson was begun.
  const occupied = file("occupied", "notes");
  expect(runVornpack(["build", occupied])).toBe(1);
  expect(lines).toEqual([`  failed  this is a file, not a folder [${occupied}]`]);
});

test("lists what it built, and no lesson twice", () => {
  const library = join(folder, "lessons");
  const output = join(folder, "packs");
  cpSync(join(lessons, "common"), join(library, "common"), { recursive: true });
  // The other directions must go from the list, because listing lessons reads the direction.json
  // of each one and this copy has only that of mechanics.
  const directions = JSON.stringify({
    ...JSON.parse(readFileSync(join(lessons, "common/library.json"), "utf8")),
    directions: ["mechanics"],
  });
  writeFileSync(join(library, "common/library.json"), directions);
  mkdirSync(join(library, "mechanics"));
  cpSync(join(lessons, "mechanics/direction.json"), join(library, "mechanics/direction.json"));
  const build = () => {
    const code = buildLibrary(library, output);
    const catalog = JSON.parse(readFileSync(join(output, "catalog.json"), "utf8"));
    return { code, catalog };
  };
  const slope = join(lessons, "mechanics/inclined-plane");
  cpSync(slope, join(library, "mechanics/inclined-plane"), { recursive: true });
  const first = build();
  expect(first).toMatchObject({ code: 0, catalog: [{ name: "inclined-plane" }] });
  const pack = join(output, first.catalog[0].file);
  const bytes = readFileSync(pack);
  expect(first.catalog[0].size).toBe(bytes.length);

  // The same lesson under another folder name has a different name but an equal id and version,
  // which is enough to be refused.
  cpSync(slope, join(library, "mechanics/steep"), { recursive: true });
  expect(build()).toEqual({ code: 1, catalog: first.catalog });
  // The rebuild deleted this pack and wrote it anew, so equal bytes also show that building is
  // repeatable.
  expect(readFileSync(pack)).toEqual(bytes);

  // the packs of lessons that are gone go too, but not a teacher's own
  const own = file("packs/own.vornpack", samplePack());
  for (const name of ["steep", "inclined-plane"]) {
    rmSync(join(library, "mechanics", name), { recursive: true });
  }
  expect(build()).toEqual({ code: 0, catalog: [] });
  // The first pack was named in the previous catalogue and is deleted. The other never was, so it
  // stays.
  expect([pack, own].map(existsSync)).toEqual([false, true]);
});
