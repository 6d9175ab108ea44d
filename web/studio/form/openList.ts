/**
 * For lists whose choice does something at once. On a closed list the arrow keys and letters would
 * choose the next entry without showing the others, so they open the list instead.
 */
export function openList(event: KeyboardEvent): void {
  const list = event.currentTarget as HTMLSelectElement;
  const { key, altKey, ctrlKey, metaKey } = event;
  const chooses = ["ArrowDown", "ArrowUp", "Home", "End", "PageDown", "PageUp"].includes(key);
  const isLetter = key.length === 1 && key !== " ";
  if (altKey || ctrlKey || metaKey || !(chooses || isLetter) || !("showPicker" in list)) return;
  event.preventDefault();
  list.showPicker();
}
