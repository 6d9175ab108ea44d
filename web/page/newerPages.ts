import { fetchCatalog } from "./catalog.ts";

/**
 * Whether the server has newer pages than this one, which has stayed open. Their files have other
 * names, so it can't fetch the rest of its own code any more, or `pack`, a lesson of its library.
 */
export async function pagesReplaced(pack?: string): Promise<boolean> {
  const script = document.querySelector<HTMLScriptElement>("script[type=module][src]");
  if (!script) return false;
  try {
    const { ok, status, headers } = await fetch(script.src, { method: "HEAD", cache: "no-store" });
    // some servers have a page for whatever is missing
    if (status === 404 || (ok && !headers.get("content-type")?.includes("javascript"))) return true;
  } catch {
    return false;
  }
  const library = pack === undefined ? undefined : await fetchCatalog();
  return library?.some(({ file }) => file === pack) === false;
}
