import { noChange } from "lit-html";
import {
  Directive,
  directive,
  type ElementPart,
  type PartInfo,
  PartType,
} from "lit-html/directive.js";

/** CSS properties by name, custom ones included; a missing value takes the property away. */
export type StyleValues = Readonly<Record<string, string | number | undefined>>;

/**
 * Sets computed CSS properties on an element: `<div ${styles({ "--x": x, width: "40%" })}>`. The
 * pages' content policy blocks `style` attributes, so each property is set through the element.
 */
class StylesDirective extends Directive {
  private readonly shown = new Map<string, string>();

  constructor(part: PartInfo) {
    super(part);
    if (part.type !== PartType.ELEMENT) throw new Error("styles() belongs inside an element's tag");
  }

  override render(_values: StyleValues): unknown {
    return noChange;
  }

  override update(part: ElementPart, [values]: [StyleValues]): unknown {
    const { style } = part.element as HTMLElement | SVGElement;
    for (const name of [...this.shown.keys()]) {
      if (values[name] !== undefined) continue;
      style.removeProperty(name);
      this.shown.delete(name);
    }
    for (const [name, value] of Object.entries(values)) {
      if (value === undefined) continue;
      const text = String(value);
      if (this.shown.get(name) === text) continue;
      style.setProperty(name, text);
      this.shown.set(name, text);
    }
    return noChange;
  }
}

export const styles = directive(StylesDirective);
