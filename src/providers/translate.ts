import { Injectable } from '@angular/core';

/**
 * Looks texts up by key in the current language. Parameters stand in a text as `{{$a}}` or, for a record, as
 * `{{$a.name}}`.
 */
@Injectable({ providedIn: 'root' })
export class CoreTranslateProvider {
  /** Changes with the texts, so that others know when a text that they keep has to be translated again. */
  version = 0;
  /** Code of the current language. */
  language = 'en';

  private texts: Record<string, string> = {};
  private fallback: Record<string, string> = {};
  /** By key, then by language. */
  private readonly added: Record<string, Record<string, string>> = {};

  /** The current language for the web view's formatters, with the digits that the server and its texts use. */
  get locale(): string {
    return `${this.language}-u-nu-latn`;
  }

  /** @param fallback Texts that stand in for keys missing from the language. */
  use(texts: Record<string, string>, fallback: Record<string, string>, language = 'en'): void {
    this.texts = texts;
    this.fallback = fallback;
    this.language = language;
    this.version++;
  }

  /** Adds texts that come from elsewhere, such as a site: by key, then by language. They replace the application's own. */
  add(texts: Record<string, Record<string, string>>): void {
    Object.assign(this.added, texts);
    this.version++;
  }

  has(key: string): boolean {
    return this.find(key) !== undefined;
  }

  /** The text, or the key itself when there is none. */
  instant(key: string, params?: Record<string, unknown>): string {
    const text = this.find(key) ?? key ?? '';

    return params && text.includes('{{') ? text.replace(PARAMETER, (_, path: string) => valueAt(params, path)) : text;
  }

  private find(key: string): string | undefined {
    const added = this.added[key];

    return (
      (added && (added[this.language] ?? added['en'] ?? Object.values(added)[0])) ??
      this.texts[key] ??
      this.fallback[key]
    );
  }

  /** The name of a thing, as it stands in the middle of a sentence. */
  inSentence(key: string): string {
    const name = this.instant(key);

    // Nouns keep their capital.
    return this.language.startsWith('de') ? name : name.toLowerCase();
  }
}

const PARAMETER = /{{\s*([^}\s]+)\s*}}/g;

function valueAt(params: Record<string, unknown>, path: string): string {
  const value = path.split('.').reduce<any>((record, name) => record?.[name], params);

  return value == null ? '' : String(value);
}
