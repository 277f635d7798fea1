/** Gives once what this tab has left for its next page. Where the browser keeps no data, even looking for it fails. */
export function takeFromSession(name: string): string | null {
  try {
    const value = sessionStorage.getItem(name);
    sessionStorage.removeItem(name);

    return value;
  } catch {
    return null;
  }
}
