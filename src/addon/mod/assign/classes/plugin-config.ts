import type { AddonModAssignAssignRecord, AddonModAssignConfigRecord } from '../server';

/** How an assignment has set up one of its plugins, by the names of the settings. */
export function pluginConfig(
  { configs = [] }: AddonModAssignAssignRecord,
  subtype: AddonModAssignConfigRecord['subtype'],
  type: string,
): Record<string, string> {
  return Object.fromEntries(
    configs
      .filter((config) => config.subtype === subtype && config.plugin === type)
      .map(({ name, value }) => [name, value]),
  );
}
