import { installPackages, run } from "./steps.mjs";

// Goes from a fresh clone to the Lab in the browser. Vite prints the address.
installPackages();
run("node", ["bin/vornpack", "build"]);
run("node", ["node_modules/vite/bin/vite.js", "build", "--logLevel", "warn"]);
console.log("\nThe VORNALIS Lab is ready. Open this address in a browser (Ctrl+C stops it):");
// beside one that still runs in this folder, it takes the next free port instead of failing
run("node", [
  "node_modules/vite/bin/vite.js",
  "preview",
  "--bypass-lock",
  ...process.argv.slice(2),
]);
