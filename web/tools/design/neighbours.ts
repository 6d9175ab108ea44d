interface Place {
  id: string;
  x: number;
}

/**
 * Tells on which side of a node most of its lines leave: above 0 for the right, below 0 for the left,
 * 0 for as many on each.
 */
export function sideOfLines(
  node: string,
  places: readonly Place[],
  lines: readonly { a: string; b: string }[],
): number {
  const at = new Map(places.map(({ id, x }) => [id, x]));
  const here = at.get(node) ?? 0;
  return lines.reduce((sum, { a, b }) => {
    const other = a === node ? at.get(b) : b === node ? at.get(a) : undefined;
    return other === undefined ? sum : sum + Math.sign(other - here);
  }, 0);
}
