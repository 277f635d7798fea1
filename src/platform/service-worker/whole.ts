/** How the build and the service worker name the content of a file. In base64, and long enough that nobody finds another. */
export async function hashOf(content: BufferSource): Promise<string> {
  const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', content));

  return btoa(String.fromCharCode(...bytes.subarray(0, 15)));
}

/**
 * The page as it was built: whoever serves it tells it something in lines of its own (docs/hosting.md). They count only
 * between elements, since within a script such a line could change what that does.
 */
export function asBuilt(page: string): string {
  return page.replace(
    /(<script\b[^]*?<\/script>|<!--[^]*?-->)|(?<=>)\s*<meta name="calvenor-[\w-]+" content=(?:"[^"]*"|'[^']*')\s*\/?>|(?<=>)\s+(?=<)/g,
    (_, kept = '') => kept,
  );
}
