import type { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

export interface CoreAcceptedTypes {
  /** What a file may be: MIME types, and extensions such as ".abc" that no type is known for. Empty for anything. */
  mimetypes: string[];
  info: { name?: string; extlist: string }[];
}

/** Reads what a site accepts: extensions, MIME types and names of groups, such as "image, .pdf application/zip". */
export function readAcceptedTypes(
  types: string | null | undefined,
  utils: CoreMimetypeUtilsProvider,
): CoreAcceptedTypes {
  const entries = [
    ...new Set(
      (types ?? '')
        .toLowerCase()
        .split(/[\s,;]+/)
        .filter(Boolean),
    ),
  ];
  if (entries.includes('*')) {
    return { mimetypes: [], info: [] };
  }
  const mimetypes = new Set<string>();
  const info: CoreAcceptedTypes['info'] = [];
  const single = new Set<string>();

  for (const entry of entries) {
    const group = utils.getGroupMimeInfo(entry);
    if (group) {
      group.mimetypes.forEach((type) => mimetypes.add(type));
      info.push({ name: group.name, extlist: listExtensions(group.extensions) });
    } else if (entry.includes('/')) {
      mimetypes.add(entry);
      const extensions = utils.getExtensionsOfMimetype(entry);
      (extensions.length ? extensions.map((extension) => `.${extension}`) : [entry]).forEach((name) =>
        single.add(name),
      );
    } else {
      const extension = `.${entry.replace(/^[*.]+/, '')}`;
      mimetypes.add(utils.getMimetype(extension) ?? extension);
      single.add(extension);
    }
  }

  return { mimetypes: [...mimetypes], info: single.size ? [...info, { extlist: [...single].join(' ') }] : info };
}

function listExtensions(extensions: string[]): string {
  return extensions.map((extension) => `.${extension}`).join(' ');
}
