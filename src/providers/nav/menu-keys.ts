const ROWS = '[role^="menuitem"]:not([aria-hidden]), ion-item[button], .action-sheet-button';
const FIELDS = 'input, textarea, select, ion-select, ion-datetime';

/** Moves along the entries of a menu with the arrow keys, for the menu's `keydown`. Popovers and sheets have it. */
export function moveInMenu(event: KeyboardEvent): void {
  const menu = event.currentTarget as HTMLElement;
  const rows = Array.from(menu.querySelectorAll<HTMLElement>(ROWS));
  const index = rows.indexOf(document.activeElement as HTMLElement);
  const targets: Record<string, number> = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: rows.length - 1 };

  if (event.key in targets && rows.length && !event.defaultPrevented && !(event.target as Element).closest(FIELDS)) {
    event.preventDefault();
    rows[(targets[event.key] + rows.length) % rows.length].focus();
  }
}
