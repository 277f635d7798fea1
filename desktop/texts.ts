import ar from './lang/ar.json';
import de from './lang/de.json';
import en from './lang/en.json';

const TEXTS: Record<string, typeof en> = { ar, de, en };

export const locale = Intl.DateTimeFormat().resolvedOptions().locale;

/** A text in the language of the system. */
export function text(name: keyof typeof en): string {
  return (TEXTS[locale.split('-')[0]!] ?? en)[name];
}
