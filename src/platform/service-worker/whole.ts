/** How the build and the service worker name the content of a file. In base64, and long enough that nobody finds another. */
export async function hashOf(content: BufferSource): Promise<string> {
  const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', content));

  return btoa(String.fromCharCode(...bytes.subarray(0, 15)));
}

/** What whoever builds or serves the page tells it (docs/hosting.md). Anything else is no part of it. */
const TOLD: Record<string, RegExp> = {
  'build-time': /^\d+$/,
  'build-commit': /^\w*$/,
  'demo-sites': /^(\{[^<>]*\})?$/,
  'package-origin': /^ *(https?:\/\/[\w*.:[\]-]+\/? *)*$/,
};
/** They count only between elements, since within a script such a line could change what that does. */
const LINES =
  /(<script\b[^]*?<\/script>|<!--[^]*?-->)|(?<=>)\s*<meta name="calvenor-([\w-]+)" content=(?:"([^"]*)"|'([^']*)')\s*\/?>|(?<=>)\s+(?=<)/g;

/** The page as it was built, without what it is told. */
export function asBuilt(page: string): string {
  return page.replace(LINES, (line, kept = '', name?: string, double?: string, single?: string) =>
    name && !(Object.hasOwn(TOLD, name) && TOLD[name].test(double ?? single ?? '')) ? line : kept,
  );
}

/** The first line counts, as it does for the page itself. */
export function packageOriginsIn(page: string): string {
  const line = [...page.matchAll(LINES)].find(([, , name]) => name === 'package-origin');

  return (line?.[3] ?? line?.[4] ?? '').trim();
}
