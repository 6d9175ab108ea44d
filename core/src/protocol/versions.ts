/** Orders two versions MAJOR.MINOR.PATCH[-pre-release]; a pre-release ranks below its release. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [releaseA, preA] = splitVersion(a);
  const [releaseB, preB] = splitVersion(b);
  for (let i = 0; i < 3; i++) {
    const x = releaseA[i] ?? 0;
    const y = releaseB[i] ?? 0;
    if (x !== y) return x < y ? -1 : 1;
  }
  if (preA === preB) return 0;
  if (preA === "") return 1;
  if (preB === "") return -1;
  return preA < preB ? -1 : 1;
}

/** Whether min ≤ version < maxExclusive. */
export function versionInRange(version: string, min: string, maxExclusive: string): boolean {
  return compareVersions(version, min) >= 0 && compareVersions(version, maxExclusive) < 0;
}

function splitVersion(version: string): [number[], string] {
  const dash = version.indexOf("-");
  const release = dash < 0 ? version : version.slice(0, dash);
  return [release.split(".").map(Number), dash < 0 ? "" : version.slice(dash + 1)];
}
