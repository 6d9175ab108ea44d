import { byId } from "../../page/dom.ts";

/**
 * The elements of a page that one editor draws into. A page with several editors gives each a prefix
 * of its own, which stands before every id that the editor looks up or makes.
 */
export class EditorPlaces {
  /** Places that aren't on the page yet, or no longer are, are found `within` the element that holds them. */
  constructor(
    readonly prefix = "",
    private readonly within?: Element,
  ) {}

  /** The id that a thing has on the page. */
  readonly id = (name: string): string => this.prefix + name;

  /** The element must be there. */
  element<Type extends HTMLElement = HTMLElement>(name: string): Type {
    const id = this.id(name);
    return this.within?.querySelector<Type>(`#${CSS.escape(id)}`) ?? byId<Type>(id);
  }
}
