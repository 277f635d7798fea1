/**
 * Takes out every field that is null. Many servers send null for what they haven't got, and the application knows such
 * fields by their absence. The entries of lists stay, because they count by their place.
 *
 * @param answer Is changed in place.
 */
export function dropNull<T>(answer: T): T {
  // Records may be nested to any depth, so this doesn't recurse.
  const parts: unknown[] = [answer];
  while (parts.length) {
    const part = parts.pop();
    if (!part || typeof part !== 'object') {
      continue;
    }
    for (const [name, value] of Object.entries(part)) {
      if (value !== null) {
        parts.push(value);
      } else if (!Array.isArray(part)) {
        delete (part as Record<string, unknown>)[name];
      }
    }
  }

  return answer;
}
