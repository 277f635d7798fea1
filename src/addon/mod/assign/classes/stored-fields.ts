import type { AddonModAssignPluginRecord } from '../server';

/** The texts that the site has of a plugin, as they were written, by the names of the fields that send them. */
export function storedFields({ texts = [] }: AddonModAssignPluginRecord): Record<string, string> {
  return Object.fromEntries(texts.map(({ name, text, source }) => [name, source || text]));
}
