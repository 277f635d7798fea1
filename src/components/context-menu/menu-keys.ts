/** Moves along the entries of a menu with the arrow keys, for the menu's `keydown`. */
export function moveInMenu(event: KeyboardEvent): void {
  const menu = event.currentTarget as HTMLElement;
  const rows = Array.from(menu.querySelectorAll<HTMLElement>('[role^="menuitem"]:not([aria-hidden])'));
  const index = rows.indexOf(document.activeElement as HTMLElement);
  const targets: Record<string, number> = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: rows.length - 1 };

  if (event.key in targets) {
    event.preventDefault();
    rows[(targets[event.key] + rows.length) % rows.length]?.focus();
  }
}
