import type { DesignDocument } from "../../../../core/src/designs/kinds.ts";
import type { DesignNames } from "./profile.ts";

/**
 * Makes something of a design only once for as long as its things are called the same. A design is
 * replaced and never changed, and a large one has hundreds of numbers with names of their own.
 */
export function keptByNames<Value>(make: (design: DesignDocument, names: DesignNames) => Value) {
  const kept = new WeakMap<DesignDocument, { names: string; value: Value }>();
  return (design: DesignDocument, names: DesignNames = {}): Value => {
    const called = JSON.stringify(names);
    const known = kept.get(design);
    if (known?.names === called) return known.value;
    const value = make(design, names);
    kept.set(design, { names: called, value });
    return value;
  };
}
