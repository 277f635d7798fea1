import type { AddonModAssignInputData } from '../providers/submission-delegate';
import type { AddonModAssignPluginRecord } from '../server';

/** What stood in the fields when they were drawn. */
const beginnings = new WeakMap<AddonModAssignPluginRecord, AddonModAssignInputData>();

/** The fields of a plugin: their names begin with its type. */
export function fieldsOf(type: string, inputData: AddonModAssignInputData): AddonModAssignInputData {
  return Object.fromEntries(Object.entries(inputData).filter(([name]) => name.startsWith(`${type}_`)));
}

export function rememberFields(plugin: AddonModAssignPluginRecord, inputData: AddonModAssignInputData): void {
  beginnings.set(plugin, fieldsOf(plugin.type, inputData));
}

export function haveFieldsChanged(plugin: AddonModAssignPluginRecord, inputData: AddonModAssignInputData): boolean {
  const before = beginnings.get(plugin) ?? {};

  return Object.entries(fieldsOf(plugin.type, inputData)).some(([name, value]) => value !== before[name]);
}
