/**
 * Gives a text field the focus. A phone's keyboard, which would cover what the page has just shown,
 * comes when the learner taps the field.
 */
export function focusWithoutKeyboard(field: HTMLInputElement): void {
  field.inputMode = "none";
  field.focus();
  field.addEventListener("click", bringKeyboard, { once: true });
}

function bringKeyboard({ currentTarget }: Event): void {
  const field = currentTarget as HTMLInputElement;
  field.removeAttribute("inputmode");
  // only a field that gets the focus anew brings it
  field.blur();
  field.focus();
}
