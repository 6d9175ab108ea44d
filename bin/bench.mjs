import { register } from "tsx/esm/api";

register();

/** Each module exports `figures`. `npm run bench engines` runs one of them alone. */
const groups = [
  ["engines", "Engines, the median of 50 runs"],
  ["builders", "Builders, the median of 50 runs"],
  ["packs", "Lesson packs"],
  ["studio", "Lessons in the Studio, the median of 15 runs"],
  ["editing", "From an edit of the largest design to its picture: processor time, aim 16 ms"],
  ["page", "The Lab page in Chromium, 1280 × 800, without a graphics chip"],
];

const wanted = process.argv.slice(2);
for (const [module, title] of groups) {
  if (wanted.length > 0 && !wanted.includes(module)) continue;
  console.log(`\n${title}`);
  const { figures } = await import(`../bench/${module}.ts`);
  for (const { name, value, unit } of await figures()) {
    const number = value.toFixed(value < 100 ? 2 : 0);
    console.log(`  ${name.padEnd(48)}${number.padStart(10)} ${unit}`);
  }
}
