import { wholeQuantities } from "../i18n/quantities.ts";

/** Texts that have no lines to break, and those that are copied as they are written. */
const leftAlone = "svg, textarea, option, .visually-hidden, pre, code, [data-as-written]";

/**
 * Keeps numbers and their units on one line wherever the page writes them, now and after every
 * change. Only the page's text gets the marks that this takes, so nothing that is saved has them.
 */
export function watchQuantities(): void {
  const observer = new MutationObserver(changes => {
    for (const { type, target, addedNodes } of changes) {
      if (type === "characterData") keepWithin(target);
      else for (const node of addedNodes) keepWithin(node);
    }
    observer.takeRecords();
  });
  observer.observe(document.body, { childList: true, characterData: true, subtree: true });
  keepWithin(document.body);
}

function keepWithin(node: Node): void {
  const place = node instanceof Element ? node : node.parentElement;
  if (!place || place.closest(leftAlone)) return;
  const parts = NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT;
  const walker = document.createTreeWalker(node, parts, inner =>
    inner instanceof Element && inner.matches(leftAlone)
      ? NodeFilter.FILTER_REJECT
      : NodeFilter.FILTER_ACCEPT,
  );
  for (let inner: Node | null = node; inner; inner = walker.nextNode()) {
    if (!(inner instanceof Text)) continue;
    const text = wholeQuantities(inner.data);
    if (text !== inner.data) inner.data = text;
  }
}
