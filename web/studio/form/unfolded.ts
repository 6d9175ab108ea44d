import { noChange } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";

/** Opens a folded part of the form when it has something to show; only its author closes it. */
class Unfolding extends Directive {
  private was = false;

  render(_when: boolean): unknown {
    return noChange;
  }

  override update({ element }: ElementPart, [when]: [boolean]): unknown {
    // a mended part stays open, because its author may still be typing there
    if (when && !this.was) (element as HTMLDetailsElement).open = true;
    this.was = when;
    return noChange;
  }
}

export const unfolded = directive(Unfolding);
