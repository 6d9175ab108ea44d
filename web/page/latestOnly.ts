/** Makes requests of which only the latest counts. Each gets a function that tells whether it is. */
export function latestOnly(): () => () => boolean {
  let turn = 0;
  return () => {
    const mine = ++turn;
    return () => mine === turn;
  };
}
