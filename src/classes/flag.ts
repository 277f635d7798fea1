/**
 * Reads an input that a template may also write as a text. "false", "0" and nothing at all are off; an attribute without
 * a value is on. For the `transform` of an input.
 */
export function flag(value: unknown): boolean {
  return value === '' || (!!value && value !== 'false' && value !== '0');
}
