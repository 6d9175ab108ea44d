/** Elements whose texts have a place of limited width. The last two are the steps of each page. */
const labelled = "button, .btn, label, h1, h2, h3, summary, th, td, .navb, #flow > li";

export interface DisplayFaults {
  /** The texts that are cut off, as often as they are. */
  cut: string[];
  /** The page is wider than its screen. */
  scrolls: boolean;
}

/** Finds the texts of a page that don't fit where they stand. */
export function findDisplayFaults(page: Document): DisplayFaults {
  const view = page.defaultView!;
  const cut = [...page.querySelectorAll<HTMLElement>(labelled)].filter(element => {
    const { offsetParent, clientWidth, scrollWidth } = element;
    // text for screen readers only is a pixel wide
    if (!offsetParent || clientWidth <= 1 || scrollWidth <= clientWidth + 1) return false;
    return view.getComputedStyle(element).overflowX !== "auto";
  });
  const { clientWidth, scrollWidth } = page.documentElement;
  return {
    cut: cut
      .map(element => (element.textContent ?? "").trim().slice(0, 40))
      .filter(text => text !== ""),
    scrolls: scrollWidth > clientWidth + 1,
  };
}
