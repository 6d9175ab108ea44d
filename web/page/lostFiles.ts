/** After this time the page asks again for a file that was lost on the way, and then after twice as long. */
const pauseMs = 1000;
const tries = 4;

/**
 * Imports a module whose files may be lost on the way, and asks again for those that were. Older browsers
 * never do so in the same page; there, as without a connection, the import fails after a few seconds.
 */
export async function importAgain<Module>(load: () => Promise<Module>): Promise<Module> {
  for (let missed = 1; missed < tries; missed++) {
    try {
      return await load();
    } catch {
      await new Promise(resolve => setTimeout(resolve, pauseMs * 2 ** (missed - 1)));
      await fetchMissed();
    }
  }
  return load();
}

/**
 * What Safari once failed to fetch ahead stays missing for it, even after a reload, until the file is
 * asked for in another way. Files that have come aren't fetched again. The build also writes this
 * function's text into the pages, so it uses nothing from outside itself.
 */
export function fetchMissed(): Promise<unknown> {
  const ahead = document.querySelectorAll<HTMLLinkElement>("link[rel$=preload]");
  return Promise.allSettled(Array.from(ahead, ({ href }) => fetch(href, { cache: "force-cache" })));
}
