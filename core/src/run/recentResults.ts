/** Results by what they were made from; the longest unused is the first to go. */
export class RecentResults<Result> {
  private readonly known = new Map<string, Result>();

  constructor(private readonly most: number) {}

  get(key: string): Result | undefined {
    const result = this.known.get(key);
    if (result !== undefined) this.keep(key, result);
    return result;
  }

  keep(key: string, result: Result): void {
    this.known.delete(key);
    this.known.set(key, result);
    const [oldest] = this.known.keys();
    if (this.known.size > this.most && oldest !== undefined) this.known.delete(oldest);
  }
}
