/** Names of days and months, and the order in which a language writes a date. English comes with the date library. */
const LANGUAGES: Record<string, () => Promise<unknown>> = {
  ar: () => import('dayjs/locale/ar'),
  de: () => import('dayjs/locale/de'),
};

/** Dates are written at once, so their names must be there before the language is in use. */
export async function loadDateNames(language: string): Promise<void> {
  await LANGUAGES[language]?.();
}
