import type { AddonModAssignInputData } from '../providers/submission-delegate';
import type { AddonModAssignPluginRecord } from '../server';

/** What stood in the fields when they were drawn, for as long as they are there. */
const beginnings = new WeakMap<AddonModAssignPluginRecord, AddonModAssignInputData>();

/** The fields of a plugin: their names begin with its type. Several choices are one text, since a list is one of files. */
export function fieldsOf(type: string, inputData: AddonModAssignInputData): AddonModAssignInputData {
  return Object.fromEntries(
    Object.entries(inputData)
      .filter(([name]) => name.startsWith(`${type}_`))
      .map(([name, value]) => [name, Array.isArray(value) ? value.join() : value]),
  );
}

export function rememberFields(plugin: AddonModAssignPluginRecord, inputData: AddonModAssignInputData): void {
  beginnings.set(plugin, fieldsOf(plugin.type, inputData));
}

/** The template has failed. */
export function forgetFields(plugin: AddonModAssignPluginRecord): void {
  beginnings.delete(plugin);
}

export function areFieldsShown(plugin: AddonModAssignPluginRecord): boolean {
  return beginnings.has(plugin);
}

export function haveFieldsChanged(plugin: AddonModAssignPluginRecord, inputData: AddonModAssignInputData): boolean {
  const before = beginnings.get(plugin) ?? {};

  return Object.entries(fieldsOf(plugin.type, inputData)).some(([name, value]) => value !== before[name]);
}
