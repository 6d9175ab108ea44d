import {
  type Box,
  type CopperGap,
  type CopperItem,
  type CopperShape,
  copperShapeGap,
} from "./copper.ts";

/** Copper up to this far apart, in mm, touches. */
const touching = 1e-9;

/** Two shapes of different items on one layer, the one of the earlier item first. */
export interface CopperPair extends CopperGap {
  a: CopperShape;
  b: CopperShape;
}

/**
 * Finds which items touch, sorted so that joining them is deterministic, and which don't touch but
 * are closer than the clearance. Of the shapes of two items only the first that touch on a layer are
 * returned, or the closest: a crowded board has millions of pairs.
 */
export function closePairs(
  { shapes, sweep }: CopperSweep,
  clearance: number,
): { contacts: CopperPair[]; near: CopperPair[] } {
  const contacts = new Map<number, CopperPair>();
  const near = new Map<number, CopperPair>();
  let items = 0;
  for (const { item } of shapes) items = Math.max(items, item + 1);
  const reach = clearance + 2 * touching;
  sweep(reach, (s, t) => {
    const a = s.item < t.item ? s : t;
    const b = a === s ? t : s;
    const pair = a.item * items + b.item;
    const pairOnLayer = 2 * pair + (a.layer === "top" ? 0 : 1);
    const contact = contacts.get(pairOnLayer);
    if (contact && comesBefore(contact, { a, b })) return reach;
    const closest = near.get(pair);
    if (closest && boxDistance(a.form, b.form) > closest.gap) return reach;
    const found = copperShapeGap(s.form, t.form);
    if (found.gap <= touching) contacts.set(pairOnLayer, { a, b, ...found });
    else if (found.gap < Math.min(clearance - 1e-9, closest?.gap ?? Number.POSITIVE_INFINITY)) {
      near.set(pair, { a, b, ...found });
    }
    return reach;
  });
  return {
    contacts: [...contacts.values()].sort(
      (p, q) => p.a.item - q.a.item || p.b.item - q.b.item || (comesBefore(p, q) ? -1 : 1),
    ),
    near: [...near.values()],
  };
}

/**
 * Puts first what traces end at, so that a fault is found where they meet copper of another net on
 * their way.
 */
export function endsFirst(contacts: CopperPair[], items: readonly CopperItem[]): CopperPair[] {
  const isEnd = ({ a, b }: CopperPair) =>
    endsAt(items[a.item]!, items[b.item]!) || endsAt(items[b.item]!, items[a.item]!);
  const ends = new Set(contacts.filter(isEnd));
  return [...ends, ...contacts.filter(contact => !ends.has(contact))];
}

/** Whether a trace ends at the middle of a pad or a via, or at a corner of another trace. */
function endsAt(item: CopperItem, other: CopperItem): boolean {
  if (!("trace" in item)) return false;
  const { points } = item.trace;
  const ends = [points[0]!, points.at(-1)!];
  const isEnd = (x: number, y: number) =>
    ends.some(end => Math.abs(end[0] - x) <= touching && Math.abs(end[1] - y) <= touching);
  if ("trace" in other) return other.trace.points.some(([x, y]) => isEnd(x, y));
  const { x, y } = "pad" in other ? other.pad : other.via;
  return isEnd(x, y);
}

/** The order of two contacts between the same items. */
function comesBefore(p: Pick<CopperPair, "a" | "b">, q: Pick<CopperPair, "a" | "b">): boolean {
  return p.a.index < q.a.index || (p.a.index === q.a.index && p.b.index < q.b.index);
}

/** Shapes are never closer than their boxes. */
function boxDistance(a: Box, b: Box): number {
  const dx = Math.max(a.minX - b.maxX, b.minX - a.maxX, 0);
  const dy = Math.max(a.minY - b.maxY, b.minY - a.maxY, 0);
  return Math.sqrt(dx * dx + dy * dy);
}

/** Returns the smallest gap between shapes that may not touch, or infinity without any. */
export function smallestGap({ sweep }: CopperSweep, connections: CopperConnections): number {
  let smallest = Number.POSITIVE_INFINITY;
  sweep(smallest, (s, t) => {
    if (!connections.mayTouch(s.item, t.item)) {
      smallest = Math.min(smallest, copperShapeGap(s.form, t.form).gap);
    }
    return smallest;
  });
  return smallest;
}

/** The shapes of a board from left to right, so that those beside each other are found quickly. */
export class CopperSweep {
  readonly shapes: readonly CopperShape[];
  /** Left, right, lowest and highest coordinate of each shape; most pairs are far apart. */
  private readonly boxes: Float64Array;

  constructor(shapes: readonly CopperShape[]) {
    this.shapes = [...shapes].sort((s, t) => s.form.minX - t.form.minX || s.index - t.index);
    this.boxes = new Float64Array(4 * shapes.length);
    this.shapes.forEach(({ form }, i) => {
      this.boxes[4 * i] = form.minX;
      this.boxes[4 * i + 1] = form.maxX;
      this.boxes[4 * i + 2] = form.minY;
      this.boxes[4 * i + 3] = form.maxY;
    });
  }

  /**
   * Visits the pairs of shapes on one layer and of different items whose boxes are less than `reach`
   * apart, from left to right. `visit` returns the reach to use from then on.
   */
  readonly sweep = (reach: number, visit: (s: CopperShape, t: CopperShape) => number): void => {
    const { shapes, boxes } = this;
    for (let i = 0; i < boxes.length; i += 4) {
      const right = boxes[i + 1]!;
      const low = boxes[i + 2]!;
      const high = boxes[i + 3]!;
      const s = shapes[i / 4]!;
      for (let j = i + 4; j < boxes.length; j += 4) {
        if (boxes[j]! - right >= reach) break;
        if (boxes[j + 2]! - high >= reach || low - boxes[j + 3]! >= reach) continue;
        const t = shapes[j / 4]!;
        if (t.item !== s.item && t.layer === s.layer) reach = visit(s, t);
      }
    }
  };
}

/** Groups the copper that is connected, and knows the nets that meet in each group. */
export class CopperConnections {
  /**
   * A union-find forest: per item another item of its group; the group's first item points to
   * itself.
   */
  private readonly parents: Int32Array;
  /** By the group's first item: the nets of its pads, sorted. */
  private readonly nets: string[][];
  /** By the group's first item: the contact that first joined copper of different nets. */
  private readonly witnesses = new Map<number, CopperPair>();
  /** Per item its group's nets. A trace whose group has none has the net that it was drawn for. */
  private readonly itemNets: string[][];

  /** `netOfPad` maps a pad's reference to the net that owns it. */
  constructor(
    items: readonly CopperItem[],
    netOfPad: ReadonlyMap<string, string>,
    contacts: readonly CopperPair[],
  ) {
    this.parents = Int32Array.from(items.keys());
    this.nets = items.map(item => {
      const net = "pad" in item ? netOfPad.get(item.ref) : undefined;
      return net === undefined ? [] : [net];
    });
    for (const contact of contacts) this.join(contact);
    this.itemNets = items.map((item, i) => {
      const nets = this.netsOf(i);
      const drawnFor = "trace" in item ? item.trace.net : undefined;
      return nets.length === 0 && drawnFor !== undefined ? [drawnFor] : nets;
    });
  }

  /** The first item of the item's group, which stands for the group. */
  group(item: number): number {
    const { parents } = this;
    while (parents[item] !== item) {
      parents[item] = parents[parents[item]!]!;
      item = parents[item]!;
    }
    return item;
  }

  /** The nets whose pads the item is connected to. */
  netsOf(item: number): string[] {
    return this.nets[this.group(item)]!;
  }

  /** `netsOf`, or the net that a trace was drawn for while it touches no net's pad. */
  netsCountedFor(item: number): string[] {
    return this.itemNets[item]!;
  }

  /** Where the nets of a short circuit met first. */
  witness(item: number): CopperPair | undefined {
    return this.witnesses.get(this.group(item));
  }

  /** Whether two items are connected or belong to the same single net. */
  mayTouch(a: number, b: number): boolean {
    const netsA = this.itemNets[a]!;
    const netsB = this.itemNets[b]!;
    return (
      this.group(a) === this.group(b) ||
      (netsA.length === 1 && netsB.length === 1 && netsA[0] === netsB[0])
    );
  }

  private join(contact: CopperPair): void {
    const a = this.group(contact.a.item);
    const b = this.group(contact.b.item);
    if (a === b) return;
    const first = Math.min(a, b);
    const other = Math.max(a, b);
    const nets = this.nets[first]!;
    const added = this.nets[other]!;
    // pads come first, so most copper joins a group of theirs without a net of its own
    const union = added.length === 0 ? nets : [...new Set([...nets, ...added])].sort();
    const differ =
      nets.length > 0 &&
      added.length > 0 &&
      (union.length > nets.length || union.length > added.length);
    const witness =
      this.witnesses.get(first) ?? this.witnesses.get(other) ?? (differ ? contact : undefined);
    if (witness) this.witnesses.set(first, witness);
    this.parents[other] = first;
    this.nets[first] = union;
  }
}
