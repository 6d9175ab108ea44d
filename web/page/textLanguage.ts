import { primaryLanguage } from "../i18n/languageTags.ts";
import { hasTextOrigins, type TextOriginEntry, textOrigin } from "../i18n/textCatalog.ts";

/** Stands beside every `lang` that the marker wrote. Any other `lang` belongs to the page. */
const markAttribute = "data-text-lang";
const watchedAttributes = ["aria-label", "title", "placeholder"];

/**
 * Gives each element whose text is in another language than the page a `lang` of its own, now and
 * after every change, so that it is read aloud, hyphenated and shaped as what it is.
 */
export function watchTextLanguage(): void {
  const root = document.body;
  // Lives for one batch of changes, in which no element is judged or walked twice.
  const marked = new Set<Element>();
  const walked = new Set<Element>();

  function visit(element: Element, deep: boolean): void {
    mark(element);
    if (!deep || walked.has(element) || !hasTextOrigins()) return;
    walked.add(element);
    for (const inner of element.querySelectorAll("*")) mark(inner);
  }

  function mark(element: Element): void {
    if (marked.has(element)) return;
    marked.add(element);
    markTextLanguage(element);
  }

  function endBatch(): void {
    marked.clear();
    walked.clear();
  }

  const observer = new MutationObserver(changes => {
    if (changes.some(({ target }) => target === document.documentElement)) {
      // The page speaks another language now, so the old marks may be wrong wherever they are.
      for (const element of root.querySelectorAll(`[${markAttribute}]`)) mark(element);
      visit(root, true);
    } else {
      for (const { type, target, addedNodes } of changes) {
        const element = type === "characterData" ? target.parentElement : (target as Element);
        if (element) visit(element, false);
        for (const node of addedNodes) if (node instanceof Element) visit(node, true);
      }
    }
    endBatch();
  });
  observer.observe(root, {
    childList: true,
    characterData: true,
    attributeFilter: watchedAttributes,
    subtree: true,
  });
  observer.observe(document.documentElement, { attributeFilter: ["lang"] });
  visit(root, true);
  endBatch();
}

function markTextLanguage(element: Element): void {
  const marked = element.hasAttribute(markAttribute);
  if (!marked && (element.hasAttribute("lang") || !hasTextOrigins())) return;
  const origin = originOf(ownText(element));
  const surrounding =
    element.parentElement?.closest("[lang]")?.getAttribute("lang") || document.documentElement.lang;
  if (origin && primaryLanguage(origin.lang) !== primaryLanguage(surrounding)) {
    if (element.getAttribute("lang") !== origin.lang) element.setAttribute("lang", origin.lang);
    element.setAttribute(markAttribute, origin.kind);
  } else if (marked) {
    element.removeAttribute("lang");
    element.removeAttribute(markAttribute);
  }
}

/** The text that the element itself shows, or that stands for the text of an empty one. */
function ownText(element: Element): string {
  let text = "";
  for (const node of element.childNodes) if (node instanceof Text) text += node.data;
  text = text.trim();
  if (text || element.childElementCount) return text;
  for (const name of watchedAttributes) {
    const value = element.getAttribute(name)?.trim();
    if (value) return value;
  }
  return "";
}

function originOf(text: string): TextOriginEntry | undefined {
  if (!text) return undefined;
  // A tick may stand before a text and a count after it.
  return (
    textOrigin(text) ??
    textOrigin(text.replace(/^[✓✗•·+]\s*/, "").replace(/\s*\([^()]{1,10}\)$/, ""))
  );
}
