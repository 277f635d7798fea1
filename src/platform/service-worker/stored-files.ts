import { STORAGE_FOLDER, originalName } from '../files/addresses';

/** Types that the web view doesn't give files by itself. */
const TYPES: Record<string, string> = {
  avif: 'image/avif',
  mov: 'video/quicktime',
  ttf: 'font/ttf',
  woff: 'font/woff',
  woff2: 'font/woff2',
};
const TEXT = /^text\/|javascript|json|xml/;
/** The web view's own viewer and players refuse to work in a sandbox. Any other type may run scripts in some browser. */
const HARMLESS = /^(application\/pdf|audio\/.+|video\/.+)$/;
/**
 * Folders below a site's hold whole packages, such as the contents of an activity. Their pages keep the application's
 * address, without which their pictures and styles aren't served.
 */
const PACKAGE = /^sites\/[^/]+\/(?!filepool\/)[^/]+\//;
const SAMPLE_SIZE = 65536;

/** Answers the address of a stored file. */
export async function answerStoredFile(request: Request, path: string): Promise<Response> {
  let file: File;
  try {
    file = await findFile(path);
  } catch {
    return new Response('There is no such file', { status: 404, headers: { 'Content-Type': 'text/plain' } });
  }

  const response = await answerFile(request, file, path);
  // A browser that can't show it saves it under this name.
  const name = encodeURIComponent(originalName(file.name)).replace(
    /['()*]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16)}`,
  );
  response.headers.set('Content-Disposition', `inline; filename*=UTF-8''${name}`);
  if (!HARMLESS.test(response.headers.get('Content-Type') ?? '')) {
    // A script would have all accounts to itself.
    response.headers.set(
      'Content-Security-Policy',
      PACKAGE.test(path) ? 'sandbox allow-same-origin' : 'sandbox allow-popups',
    );
  }

  return response;
}

/** Answers as a server does, with the parts of the file that players ask for. */
export async function answerFile(request: Request, file: Blob, path: string): Promise<Response> {
  const headers = new Headers({
    'Content-Type': await typeOf(file, path),
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
  });

  const range = findRange(request.headers.get('Range'), file.size);
  if (!range) {
    headers.set('Content-Length', String(file.size));

    return new Response(file, { headers });
  }
  const [start, end] = range;
  if (start >= end) {
    return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${file.size}` } });
  }
  headers.set('Content-Length', String(end - start));
  headers.set('Content-Range', `bytes ${start}-${end - 1}/${file.size}`);

  return new Response(file.slice(start, end), { status: 206, headers });
}

/** Start and end, the end not included; nothing when the whole file is wanted. */
export function findRange(header: string | null, size: number): [number, number] | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];

  if (first) {
    return [Number(first), last ? Math.min(Number(last) + 1, size) : size];
  }

  return last ? [Math.max(0, size - Number(last)), size] : undefined;
}

/** The file system refuses names such as "..", so no path leads out of its folder. */
export async function findFile(path: string): Promise<File> {
  const names = path.split('/').filter(Boolean);
  const name = names.pop() ?? '';

  return (await (await findFolder(names)).getFileHandle(name)).getFile();
}

export async function findFolder(names: string[]): Promise<FileSystemDirectoryHandle> {
  let folder = await (await navigator.storage.getDirectory()).getDirectoryHandle(STORAGE_FOLDER);
  for (const part of names) {
    folder = await folder.getDirectoryHandle(part);
  }

  return folder;
}

export async function typeOf(file: Blob, path: string): Promise<string> {
  const type = file.type || TYPES[path.split('.').pop()!.toLowerCase()] || 'application/octet-stream';

  // The server may have said it beside the file; old pages in other encodings say it themselves.
  return TEXT.test(type) && !type.includes('charset') && (await isUtf8(file)) ? `${type}; charset=utf-8` : type;
}

async function isUtf8(file: Blob): Promise<boolean> {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(await file.slice(0, SAMPLE_SIZE).arrayBuffer(), { stream: true });

    return true;
  } catch {
    return false;
  }
}
