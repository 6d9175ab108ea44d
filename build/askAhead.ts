/** What a visit may ask for before the page's own code has come. Addresses are relative to the page. */
export interface AheadFiles {
  /** The texts by language. */
  texts: Record<string, string>;
  /** What every lesson needs. */
  lesson: string[];
  /** What lessons of each kind need besides, and the versions of the library's lessons by name. */
  kinds: { files: string[]; lessons: Record<string, string> }[];
  /** The 3D view, which may come after everything else. */
  view: string[];
}

/**
 * Asks for what the address needs. The build writes this function's text into the page, so it uses
 * nothing from outside itself. It only hurries: the page's code asks for the same files again.
 */
export function askAhead({ texts, lesson, kinds, view }: AheadFiles): void {
  const ask = (href: string) =>
    new Promise(resolve => {
      const link = document.createElement("link");
      const script = href.endsWith(".js");
      link.rel = script ? "modulepreload" : "preload";
      if (!script) link.as = href.endsWith(".css") ? "style" : "fetch";
      // a style sheet is asked for without it later, and the two must be alike
      if (link.as !== "style") link.crossOrigin = "";
      link.onload = link.onerror = resolve;
      link.href = href;
      document.head.append(link);
    });
  const query = new URLSearchParams(location.search);
  let language = query.get("lang");
  try {
    language ??= localStorage.getItem("vornalis.language");
  } catch {
    // the browser keeps nothing for this page
  }
  if (!language || language === "auto") language = navigator.language;
  const [primary = ""] = language.toLowerCase().split(/[-_]/);
  if (Object.hasOwn(texts, primary)) ask(texts[primary]!);

  const name = query.get("lesson");
  // a lesson that came from a file is kept in the browser, though its address may be the library's
  const own = history.state?.lesson;
  if (name === null && !query.has("pack") && !own) return;
  const files = [...lesson];
  const kind = name !== null && kinds.find(({ lessons }) => Object.hasOwn(lessons, name));
  if (kind) {
    files.push(...kind.files);
    if (!own) files.push(`./packs/${name}-${kind.lessons[name]}.vornpack`);
  }
  Promise.all(files.map(ask)).then(() => view.map(ask));
}
