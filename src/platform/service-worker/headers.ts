const TYPES: Record<string, string> = {
  css: 'text/css; charset=utf-8',
  gif: 'image/gif',
  html: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  json: 'application/json',
  png: 'image/png',
  svg: 'image/svg+xml',
  txt: 'text/plain; charset=utf-8',
  wasm: 'application/wasm',
  woff: 'font/woff',
  woff2: 'font/woff2',
};
/** Their names change with their content. */
export const HASHED = /-([A-Z0-9]{8}|[a-f0-9]{8})\.\w+$/;

/**
 * The headers of a file of the built application, as `docs/hosting.md` describes them.
 *
 * @param path Empty for the application's own page.
 * @param packageOrigins What the page is told of them.
 */
export function headersOf(path: string, packageOrigins = ''): Record<string, string> {
  const type = TYPES[path.split('.').pop() || 'html'] ?? 'application/octet-stream';
  const origins = packageOrigins
    .split(' ')
    .filter(Boolean)
    .map((origin) => ` "${origin}"`);

  return {
    'Content-Type': type,
    'Cache-Control': HASHED.test(path) ? 'public, max-age=31536000, immutable' : 'no-cache',
    'X-Content-Type-Options': 'nosniff',
    ...(type.startsWith('text/html') && {
      // Whoever could show the application in a frame could lay it under a page of their own.
      'Content-Security-Policy': "frame-ancestors 'none'",
      // Learning packages say the most important thing when they close. Some browsers are about to cut them short.
      'Permissions-Policy': `unload=(self${origins.join('')})`,
    }),
  };
}
