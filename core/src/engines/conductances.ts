/**
 * Places joined by conductances to each other and to places of known potential: temperatures joined
 * by heat paths, heads joined by pipes. Finds the potentials at which every place gives away as much
 * as its source feeds it.
 *
 * Eliminating a place replaces the conductances that meet in it by equivalent ones between its
 * neighbours. These are sums, products and quotients of positive numbers, so a thin path beside one
 * that conducts billions of times better keeps its full precision; in the usual matrix it would
 * vanish in the rounding of the diagonal.
 */
export class ConductanceSolver {
  private readonly size: number;
  /**
   * The conductances between places, row by row. After `factorize`, (i, k) holds the share of k
   * that i takes.
   */
  private readonly between: Float64Array;
  /** The conductance from each place to known potentials. */
  private readonly known: Float64Array;
  /**
   * The sum of the conductances from each place to known potentials and to places eliminated later.
   */
  private readonly total: Float64Array;

  constructor(size: number) {
    this.size = size;
    this.between = new Float64Array(size * size);
    this.known = new Float64Array(size);
    this.total = new Float64Array(size);
  }

  /**
   * Joins two places. One that is undefined is a known potential, whose product with the conductance
   * belongs to the other's source.
   */
  join(a: number | undefined, b: number | undefined, conductance: number): void {
    if (a !== undefined && b !== undefined) {
      this.between[a * this.size + b]! += conductance;
      this.between[b * this.size + a]! += conductance;
    } else {
      const place = a ?? b;
      if (place !== undefined) this.known[place]! += conductance;
    }
  }

  /** Prepares `solve`; every place must by then be joined to a known potential along some path. */
  factorize(): void {
    const { size, between, known, total } = this;
    for (let k = 0; k < size; k++) {
      let sum = known[k]!;
      for (let j = k + 1; j < size; j++) sum += between[k * size + j]!;
      total[k] = sum;
      for (let i = k + 1; i < size; i++) {
        const share = between[i * size + k]! / sum;
        between[i * size + k] = share;
        if (share === 0) continue;
        known[i]! += share * known[k]!;
        for (let j = k + 1; j < size; j++) {
          if (j !== i) between[i * size + j]! += share * between[k * size + j]!;
        }
      }
    }
  }

  /** Turns the sources into the potentials, in place. */
  solve(sources: Float64Array): Float64Array {
    const { size, between, total } = this;
    // each place hands its source on to its neighbours
    for (let k = 0; k < size; k++) {
      for (let i = k + 1; i < size; i++) sources[i]! += between[i * size + k]! * sources[k]!;
    }
    // the last place has only known neighbours left
    for (let k = size - 1; k >= 0; k--) {
      let potential = sources[k]! / total[k]!;
      for (let i = k + 1; i < size; i++) potential += between[i * size + k]! * sources[i]!;
      sources[k] = potential;
    }
    return sources;
  }
}
