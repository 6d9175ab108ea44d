import { distanceToSegment } from "../../../core/src/protocol/math.ts";
import { type Box, boxOfAll, type Point } from "./boxes.ts";

/** How much nearer a text is to its own line than to any other. */
const clearly = 1.25;

interface Line {
  points: readonly Point[];
  box: Box;
}

/**
 * The lines of a drawing that have texts of their own: pipes, bars, mirrors. A text is read as that of
 * the nearest line, so it may stand only where that is its own.
 */
export class OwnLines {
  private readonly lines: ReadonlyMap<string, Line>;

  /** Texts don't reach beyond the sides of the frame. */
  constructor(
    lines: Iterable<readonly [id: string, points: readonly Point[]]>,
    private readonly frame: Box,
  ) {
    this.lines = new Map(
      [...lines].map(([id, points]) => {
        const box = boxOfAll(points.map(([x, y]) => ({ x0: x, y0: y, x1: x, y1: y })));
        return [id, { points, box }];
      }),
    );
  }

  /** Those of the spots at which a text of this width is read as the line's. */
  beside(id: string, spots: readonly Point[], width: number): Point[] {
    return spots.filter(spot => this.tellsOf(id, spot, width));
  }

  /**
   * Whether a text of this width around a spot can be read, and is read as the line's. `nearer` is how much
   * nearer it must be to that than to any other.
   */
  tellsOf(id: string, [x, y]: Point, width: number, nearer = clearly): boolean {
    if (x - width / 2 < this.frame.x0 || x + width / 2 > this.frame.x1) return false;
    const own = this.lines.get(id);
    if (!own) return true;
    const letters = [-0.5, -0.25, 0, 0.25, 0.5].map((share): Point => [x + share * width, y]);
    const clear = nearer * gapTo(own.points, letters);
    for (const [other, { points, box }] of this.lines) {
      if (other === id || isFar(box, [x, y], width / 2 + clear, clear)) continue;
      if (gapTo(points, letters) < clear) return false;
    }
    return true;
  }
}

const isFar = ({ x0, y0, x1, y1 }: Box, [x, y]: Point, across: number, upright: number) =>
  x0 - x > across || x - x1 > across || y0 - y > upright || y - y1 > upright;

function gapTo(line: readonly Point[], letters: readonly Point[]): number {
  let least = Number.POSITIVE_INFINITY;
  for (let i = 1; i < line.length; i++) {
    for (const letter of letters) {
      least = Math.min(least, distanceToSegment(letter, line[i - 1]!, line[i]!));
    }
  }
  return least;
}
