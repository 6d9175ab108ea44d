const latestKey = "vornalis.latestChange";
/** Times are compared as texts, which later years would make longer. */
const lastTime = Date.UTC(10000, 0);

let latest = 0;

/**
 * The time of a change that is being made. It is later than that of every change before it on this
 * device, whatever the clock says, and than `before`, which may come from another device.
 */
export function timeOfChange(before = ""): string {
  try {
    latest = Math.max(latest, Number(localStorage.getItem(latestKey)) || 0);
  } catch {
    // then only this page's own changes are known
  }
  latest = Math.max(latest + 1, Date.now());
  try {
    localStorage.setItem(latestKey, String(latest));
  } catch {}
  const next = Date.parse(before) + 1;
  const time = next > latest && next < lastTime ? next : latest;
  // two pages may be changed in the same millisecond
  const part = Math.random().toFixed(6).slice(-6);
  return new Date(time).toISOString().replace("Z", `${part}Z`);
}
