import type { CoreUserProfileFieldHandler } from '@core/user/providers/profile-field-delegate';
import { profileFieldControl, profileFieldType } from '@core/user/providers/profile-field';
import type { CoreFeature } from '@providers/features';

type Component = () => Promise<unknown>;

/** Makes the handler of a kind of field. `toServer` turns the value of its control into the one that is sent. */
function handler(
  type: string,
  getComponent: Component,
  toServer: (value: any) => unknown,
): CoreUserProfileFieldHandler {
  return {
    name: `AddonUserProfileField:${type}`,
    type,
    getComponent,
    getData: (field, _signup, _registerAuth, formValues) => {
      const name = profileFieldControl(field);

      return { type: profileFieldType(field), name, value: toServer(formValues[name]) };
    },
  };
}

const text = (value: unknown): unknown => value ?? '';

/** The kinds of profile fields that every site has. */
export const AddonUserProfileFieldModule: CoreFeature = {
  handlers: {
    CoreUserProfileFieldDelegate: [
      handler(
        'checkbox',
        () => import('./kinds/checkbox').then((m) => m.AddonUserProfileFieldCheckboxComponent),
        (value) => (value ? '1' : '0'),
      ),
      handler(
        'datetime',
        () => import('./kinds/datetime').then((m) => m.AddonUserProfileFieldDatetimeComponent),
        toSeconds,
      ),
      handler('menu', () => import('./kinds/menu').then((m) => m.AddonUserProfileFieldMenuComponent), text),
      handler('text', () => import('./kinds/text').then((m) => m.AddonUserProfileFieldTextComponent), text),
      handler('textarea', () => import('./kinds/textarea').then((m) => m.AddonUserProfileFieldTextareaComponent), text),
    ],
  },
};

/** The date that the user has chosen; 0 for none. With a time of day it is meant in the user's own time. */
function toSeconds(value?: string): number {
  return value ? Math.floor(Date.parse(value.includes('T') ? value : `${value}T12:00Z`) / 1000) : 0;
}
