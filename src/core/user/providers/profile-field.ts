import type { CoreUserProfileFieldRecord } from './profile-field-delegate';

export function profileFieldType({ type, datatype }: CoreUserProfileFieldRecord): string {
  return type || datatype || '';
}

/** Name of the field's control in a form, under which its value is sent too. */
export function profileFieldControl({ shortname }: CoreUserProfileFieldRecord): string {
  return `profile_field_${shortname}`;
}
