/**
 * Whether pages show a button to refresh in their header (`core-refresher`), as they do for a mouse. Menus then needn't
 * offer the same.
 */
export function hasRefreshButton(): boolean {
  return matchMedia('(any-pointer: fine)').matches;
}
