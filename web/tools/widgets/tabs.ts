export interface TabListHandle {
  select(id: string, focus?: boolean): void;
  /** The id of the selected tab that can be seen, or an empty text. */
  selected(): string;
}

/** Makes the elements with the role `tab` inside `list` show the panels that they control. */
export function bindTabList(list: HTMLElement, onSelect?: (id: string) => void): TabListHandle {
  list.setAttribute("role", "tablist");
  const tabs = () => [...list.querySelectorAll<HTMLElement>("[role=tab]")];
  const visibleTabs = () => tabs().filter(tab => !tab.hidden);

  function select(id: string, focus = false): void {
    for (const tab of tabs()) {
      const chosen = tab.id === id;
      tab.setAttribute("aria-selected", String(chosen));
      tab.tabIndex = chosen ? 0 : -1;
      const panel = document.getElementById(tab.getAttribute("aria-controls") ?? "");
      if (panel) panel.hidden = !chosen;
      if (chosen && focus) tab.focus();
    }
    onSelect?.(id);
  }

  list.addEventListener("click", event => {
    const tab = (event.target as Element).closest("[role=tab]");
    if (tab) select(tab.id);
  });
  list.addEventListener("keydown", event => {
    const all = visibleTabs();
    const at = all.indexOf(document.activeElement as HTMLElement);
    if (at < 0) return;
    const forward = getComputedStyle(list).direction === "rtl" ? -1 : 1;
    const next = { ArrowRight: at + forward, ArrowLeft: at - forward, Home: 0, End: -1 }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    select(all.at(next % all.length)!.id, true);
  });

  return {
    select,
    selected: () =>
      visibleTabs().find(tab => tab.getAttribute("aria-selected") === "true")?.id ?? "",
  };
}
