import type { BoardPad } from "./placement.ts";

/** A connection to make between two pads, in the order of their references. */
export interface MissingLink {
  from: BoardPad;
  to: BoardPad;
}

type Candidate = MissingLink & { distance: number; groups: [number, number] };

/**
 * The shortest set of links that would join the groups of connected pads of one net, the shortest
 * link first. Equal distances are decided by the pads' references.
 */
export function missingLinks(groups: readonly BoardPad[][]): MissingLink[] {
  const candidates: Candidate[] = [];
  for (let i = 0; i < groups.length; i++) {
    for (let j = i + 1; j < groups.length; j++) {
      candidates.push({ ...closestPads(groups[i]!, groups[j]!), groups: [i, j] });
    }
  }
  candidates.sort((p, q) => p.distance - q.distance || (comesBefore(p, q) ? -1 : 1));

  const joinedTo = [...groups.keys()];
  return candidates.filter(({ groups: [i, j] }) => {
    const [a, b] = [joinedTo[i]!, joinedTo[j]!];
    if (a === b) return false;
    for (let k = 0; k < joinedTo.length; k++) if (joinedTo[k] === b) joinedTo[k] = a;
    return true;
  });
}

function closestPads(group: BoardPad[], other: BoardPad[]): MissingLink & { distance: number } {
  let best: (MissingLink & { distance: number }) | undefined;
  for (const pad of group) {
    for (const target of other) {
      const distance = Math.sqrt((pad.x - target.x) ** 2 + (pad.y - target.y) ** 2);
      if (best && distance > best.distance + 1e-9) continue;
      const [from, to] = pad.ref < target.ref ? [pad, target] : [target, pad];
      const link = { from, to, distance };
      if (!best || distance < best.distance - 1e-9 || comesBefore(link, best)) best = link;
    }
  }
  return best!; // a group has at least one pad
}

function comesBefore(a: MissingLink, b: MissingLink): boolean {
  return `${a.from.ref}|${a.to.ref}` < `${b.from.ref}|${b.to.ref}`;
}
