/** All texts in the parameters of a content, however deep they stand. */
export function textsIn(params: unknown): string[] {
  const texts: string[] = [];
  const waiting = [params];
  while (waiting.length) {
    const value = waiting.pop();
    if (typeof value === 'string') {
      texts.push(value);
    } else if (value && typeof value === 'object') {
      waiting.push(...Object.values(value));
    }
  }

  return texts;
}

/** @param pattern With or without the slashes and flags that some languages write around it. */
export function matchesAny(texts: string[], pattern: string): boolean {
  try {
    const [, inner, flags = ''] = /^\/(.+)\/([a-z]*)$/s.exec(pattern) ?? [];
    const regex = new RegExp(inner ?? pattern, flags.replace(/[^imsu]/g, ''));

    return texts.some((text) => regex.test(text));
  } catch {
    return false;
  }
}
