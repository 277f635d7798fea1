/** Texts of a plugin as the application gets them: each in English, German and Arabic. */
export function inLanguages(texts: Record<string, [string, string, string]>): Record<string, Record<string, string>> {
  return Object.fromEntries(
    ['en', 'de', 'ar'].map((language, index) => [
      language,
      Object.fromEntries(Object.entries(texts).map(([key, list]) => [key, list[index]])),
    ]),
  );
}
