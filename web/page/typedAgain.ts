/**
 * Firefox reports no change when a field gets the text that it reported last, even if the page has put
 * another one there since. A number that is out of range, typed a second time, would then stay. This
 * reports it.
 */
export function reportTypedAgain(): void {
  const textOf = ({ target }: Event) => (target as Partial<HTMLInputElement>).value;
  let reported: string | undefined;
  /** What the field showed before the typing under way. */
  let before: string | undefined;
  const on = <Name extends keyof DocumentEventMap>(
    name: Name,
    listener: (event: DocumentEventMap[Name]) => void,
  ) => document.addEventListener(name, listener, { capture: true });

  on("beforeinput", event => {
    before ??= textOf(event);
  });
  on("change", event => {
    reported = textOf(event);
    before = undefined;
  });
  const end = (event: Event) => {
    const text = textOf(event);
    if (before !== undefined && text !== before && text === reported)
      event.target?.dispatchEvent(new Event("change", { bubbles: true }));
    before = undefined;
  };
  on("focusout", end);
  on("keyup", event => {
    if (event.key === "Enter") end(event);
  });
}
