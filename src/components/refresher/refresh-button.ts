/** Who has a mouse finds the button to refresh in the header (`core-refresher`), so menus needn't offer the same. */
export function hasRefreshButton(): boolean {
  return matchMedia('(any-pointer: fine)').matches;
}
