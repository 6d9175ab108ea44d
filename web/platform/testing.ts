/** A page's storage for texts, as a browser has it, with room for so many characters. */
export class TextStorage {
  [key: string]: unknown;
  constructor(room = Number.POSITIVE_INFINITY) {
    const used = () => Object.entries(this).flat().join("").length;
    Object.defineProperty(this, "setItem", {
      value: (key: string, text: string) => {
        const before = this[key];
        this[key] = text;
        if (used() <= room) return;
        if (before === undefined) delete this[key];
        else this[key] = before;
        throw new Error("full");
      },
    });
  }
  getItem(key: string) {
    return this[key] ?? null;
  }
  removeItem(key: string) {
    delete this[key];
  }
}
