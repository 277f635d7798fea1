import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';

import EXTENSIONS from '../../assets/exttomime.json';
import MIMETYPES from '../../assets/mimetoext.json';
import { CoreTranslateProvider } from '../translate';
import { CoreTextUtilsProvider } from './text';

interface FileType {
  type: string;
  /** Name of a picture in assets/img/files. */
  icon: string;
  groups?: string[];
}

export interface CoreFileTypeGroup {
  /** For showing, in the current language. */
  name: string;
  /** Without the dot. */
  extensions: string[];
  mimetypes: string[];
}

export type CoreEmbedType = 'image' | 'video' | 'audio';

const TYPES = new Map<string, FileType>(Object.entries(EXTENSIONS));
const EXTENSIONS_OF = new Map<string, string[]>(Object.entries(MIMETYPES));

/** Knows the types of files. */
@Injectable({ providedIn: 'root' })
export class CoreMimetypeUtilsProvider {
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** What is known about a group of types, such as "image"; nothing for a group that doesn't exist. */
  getGroupMimeInfo(group: string): CoreFileTypeGroup | undefined;
  getGroupMimeInfo<F extends keyof CoreFileTypeGroup>(group: string, field: F): CoreFileTypeGroup[F] | undefined;
  getGroupMimeInfo(group: string, field?: keyof CoreFileTypeGroup): unknown {
    const members = [...TYPES].filter(([, { groups }]) => groups?.includes(group));
    if (!members.length) {
      return undefined;
    }
    const info: CoreFileTypeGroup = {
      name: this.translate.instant(`core.filetypes.${group}`),
      extensions: members.map(([extension]) => extension),
      mimetypes: [...new Set(members.map(([, { type }]) => type))],
    };

    return field ? info[field] : info;
  }

  /** In lower case and without the dot; empty for a name or address that has none. */
  getExtension(nameOrUrl: string | null | undefined): string {
    const name = /^[a-z][a-z0-9+.-]*:\/\//i.test(nameOrUrl ?? '')
      ? nameOrUrl!.replace(/[?#].*$/s, '')
      : (nameOrUrl ?? '');

    return (/[^/.][^/]*\.([a-z0-9]{1,10})$/i.exec(name)?.[1] ?? '').toLowerCase();
  }

  /** MIME type of a file by its name, its address or its extension. */
  getMimetype(nameOrExtension: string | null | undefined): string | undefined {
    const extension = this.getExtension(nameOrExtension) || (nameOrExtension ?? '').toLowerCase().replace(/^\./, '');

    return TYPES.get(extension)?.type;
  }

  /** The usual one first. */
  getExtensionsOfMimetype(mimetype: string | null | undefined): string[] {
    return EXTENSIONS_OF.get(plainType(mimetype)) ?? [];
  }

  /** A name that every file system takes. It gets the extension when it has none, or no program would open the file. */
  completeFileName(name: string, extension?: string): string {
    const clean = name.trim().replace(/[\\/:*?"<>|]+/g, '-');

    return !clean || !extension || this.getExtension(clean) ? clean : `${clean}.${extension}`;
  }

  /** Only an extension that is known goes: the name "Version 1.2" keeps its end. */
  removeExtension(fileName: string): string {
    const extension = this.getExtension(fileName);

    return TYPES.has(extension) ? fileName.slice(0, -extension.length - 1) : fileName;
  }

  /**
   * Whether a file is of one of these types. They may stand for a whole kind ("image/*") or be extensions (".pdf").
   *
   * @param mimetypes Empty for anything.
   */
  isAccepted(mimetypes: string[], name: string, type?: string): boolean {
    const types = [type, this.getMimetype(name), `.${this.getExtension(name)}`];

    return !mimetypes.length || mimetypes.some((accepted) => types.some((candidate) => matches(candidate, accepted)));
  }

  getIconForFile(fileName?: string | null, mimetype?: string | null): string {
    return `assets/img/files/${this.find(fileName, mimetype)?.icon ?? 'unknown'}-64.png`;
  }

  /** As what a file can be shown within a text; nothing for a file that can't. */
  getEmbedTypeForFile(fileName?: string | null, mimetype?: string | null): CoreEmbedType | undefined {
    const group = this.find(fileName, mimetype)?.groups?.find((name) => /^web_(image|video|audio)$/.test(name));

    return group?.slice(4) as CoreEmbedType | undefined;
  }

  /** Markup for `core-format-text` that shows a file of the site; empty for a file that can't be shown. */
  getEmbedMarkupForFile({ filename, fileurl, mimetype }: CoreSiteFile): string {
    const embedType = this.getEmbedTypeForFile(filename, mimetype);
    const url = this.textUtils.escapeHTML(fileurl);
    const name = this.textUtils.escapeHTML(filename);
    const type = this.textUtils.escapeHTML(mimetype || this.getMimetype(filename));

    switch (embedType) {
      case 'image':
        return `<img src="${url}" title="${name}" alt="${name}">`;
      case 'video':
      case 'audio':
        return `<${embedType} controls title="${name}"><source src="${url}" type="${type}"></${embedType}>`;
      default:
        return '';
    }
  }

  /** The name says more than the type that a server gives, which may be a general one. */
  private find(fileName?: string | null, mimetype?: string | null): FileType | undefined {
    return TYPES.get(this.getExtension(fileName)) ?? TYPES.get(this.getExtensionsOfMimetype(mimetype)[0]);
  }
}

/** "text/html; charset=utf-8" is "text/html". */
function plainType(mimetype: string | null | undefined): string {
  return (mimetype ?? '').split(';')[0].trim().toLowerCase();
}

/** @param accepted May stand for a whole kind: "image/*". */
function matches(type: string | undefined, accepted: string): boolean {
  return (
    !!type &&
    (accepted === type || accepted === '*/*' || (accepted.endsWith('/*') && type.startsWith(accepted.slice(0, -1))))
  );
}
