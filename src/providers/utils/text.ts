import { Injectable, Injector, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { isDevice } from '@platform/environment';

import { CoreNavigatorProvider } from '../nav/navigator';
import { CoreTranslateProvider } from '../translate';
import { replaceFileNames } from './file-names';
import { REFERENCES, decodeEntities, escapeMarkup, isMarkup, stripTags, toPlainText } from './html';

const CHARACTERS = Object.fromEntries(
  Object.entries(REFERENCES).map(([character, reference]) => [reference, character]),
);
const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'];

/** Helpers for texts, which every feature shares. An absent text counts as an empty one. */
@Injectable({ providedIn: 'root' })
export class CoreTextUtilsProvider {
  private readonly injector = inject(Injector);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly sizeFormats = new Map<string, Intl.NumberFormat>();

  /** Joins two parts of a path or an address with one "/" between them. */
  concatenatePaths(first: string, second: string): string {
    return first ? `${first.replace(/\/$/, '')}/${(second ?? '').replace(/^\//, '')}` : second;
  }

  /** The result shows as the same plain text in markup, also between the quotes of an attribute. */
  escapeHTML(text: string | null | undefined): string {
    return escapeMarkup(String(text ?? ''));
  }

  /** Turns back what `escapeHTML` wrote. */
  decodeHTML(text: string | null | undefined): string {
    return String(text ?? '').replace(/&(amp|lt|gt|quot|#39);/g, (reference) => CHARACTERS[reference]);
  }

  decodeHTMLEntities(text: string | null | undefined): string {
    return decodeEntities(String(text ?? ''));
  }

  /** The words without their markup. Character references stay as they are. */
  cleanTags(text: string | null | undefined): string {
    return stripTags(String(text ?? ''));
  }

  /** Makes HTML of what was typed into a plain field. What an editor has written is HTML already. */
  formatHtmlLines(text: string | null | undefined): string {
    const typed = String(text ?? '');

    return isMarkup(typed)
      ? typed
      : this.replaceNewLines(
          typed
            .replace(/&(?!#?\w+;)/g, '&amp;')
            .replace(/</g, '&lt;')
            .replace(/>/g, '&gt;'),
          '<br>',
        );
  }

  /** Makes HTML of what was typed into a plain field, where nothing is markup. */
  typedToHtml(typed: string): string {
    return this.replaceNewLines(this.escapeHTML(typed), '<br>');
  }

  /** Turns back what `typedToHtml` wrote, with its empty lines. */
  htmlToTyped(html: string): string {
    return toPlainText(html.replace(/<br\s*\/?>/gi, '\n'));
  }

  replaceNewLines(text: string | null | undefined, replacement: string): string {
    return String(text ?? '').replace(/\r\n|[\r\n\u2028\u2029]/g, () => replacement);
  }

  parseJSON<T = any>(text: string, defaultValue?: T, onError?: (error: unknown) => void): T {
    try {
      return JSON.parse(text);
    } catch (error) {
      onError?.(error);

      return defaultValue as T;
    }
  }

  escapeForRegex(text: string): string {
    return String(text ?? '').replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  }

  /**
   * Puts the addresses of files in place of the names by which the server's text speaks of them: "pluginfile:/a.png" is
   * the file "a.png" sent along with the text.
   */
  replacePluginfileUrls(text: string | null | undefined, files: CoreSiteFile[] | null | undefined): string {
    return replaceFileNames(String(text ?? ''), files ?? []);
  }

  buildMessage(warnings: string[] | null | undefined): string {
    return (warnings ?? []).filter(Boolean).join('\n\n');
  }

  /** Opens a postal address in the device's own maps application, or on a map in the browser. */
  buildAddressURL(address: string): string {
    const place = encodeURIComponent(address ?? '');
    const system = globalThis.navigator?.userAgent ?? '';

    if (isDevice() && /Android/.test(system)) {
      return `geo:0,0?q=${place}`;
    }

    return /iPhone|iPad|Macintosh/.test(system)
      ? `https://maps.apple.com/?q=${place}`
      : `https://www.openstreetmap.org/search?query=${place}`;
  }

  /** Halves go away from zero. */
  roundToDecimals(value: number, decimals = 2): number {
    const factor = 10 ** decimals;
    // 1.005 is stored as a little less than that; the hair's breadth added here undoes it.
    const rounded = Math.round(Math.abs(Number(value)) * factor * (1 + Number.EPSILON)) / factor;

    return Number(value) < 0 ? -rounded : rounded;
  }

  /** Keeps the references that an address needs to mean the same, such as "%26" in a parameter. */
  decodeURI(url: string): string {
    return safely(decodeURI, url ?? '');
  }

  ucFirst(text: string): string {
    const [first = ''] = text ?? '';

    return first.toUpperCase() + (text ?? '').slice(first.length);
  }

  /** Nothing for a size that isn't known. */
  bytesToSize(bytes: number | string, decimals = 1): string {
    const size = Number(bytes);
    if (!Number.isFinite(size) || size < 0) {
      return '';
    }
    const power = size < 1024 ? 0 : Math.min(Math.floor(Math.log(size) / Math.log(1024)), UNITS.length - 1);
    const { locale } = this.translate;
    const key = `${locale} ${power} ${decimals}`;
    // Lists show hundreds of sizes, and making a format takes far longer than using it.
    const format =
      this.sizeFormats.get(key) ??
      new Intl.NumberFormat(locale, {
        style: 'unit',
        unit: UNITS[power],
        unitDisplay: power ? 'short' : 'long',
        maximumFractionDigits: power ? decimals : 0,
      });
    this.sizeFormats.set(key, format);

    return format.format(size / 1024 ** power);
  }

  /** Opens a long text over the whole screen. */
  expandText(
    title: string,
    text: string,
    component?: string,
    componentId?: string | number,
    files?: CoreSiteFile[],
    filter?: boolean,
    contextLevel?: string,
    instanceId?: string | number,
    courseId?: number,
  ): void {
    // Asked for only now: every service uses texts, also where there are no screens.
    void this.injector.get(CoreNavigatorProvider).openModal('CoreViewerTextPage', {
      title,
      content: text,
      component,
      componentId,
      files,
      filter,
      contextLevel,
      instanceId,
      courseId,
    });
  }
}

/** Broken encodings stay as they are. */
function safely(decode: (text: string) => string, text: string): string {
  try {
    return decode(text);
  } catch {
    return text;
  }
}
