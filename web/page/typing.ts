/** Ends the typing in a field, as if it had been left: a number counts only then. */
export function endTyping(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
