/*
 * Answers the device functions of a practice site from two sources: the devices that the push
 * notification practice lists, and the choices kept here for each user. Both functions go through
 * listOf, which gives a push id an id and an enabled state when it first meets it and keeps them
 * for later calls. Enabling changes the kept choice, so the next listing shows it.
 */
import { devicesOf } from '@core/pushnotifications/practice';
import { PracticeError, type PracticeContext, definePractice } from '@site/practice';
import type { PracticeUser } from '@site/world';

import type { AddonMessageOutputAirnotifierDeviceRecord } from './server';

/** What users have chosen for their devices, by push id: devices list themselves again with every start. */
const choices = new WeakMap<PracticeUser, Map<string, { id: number; enable: boolean }>>();

export default definePractice({
  functions: {
    core_user_get_devices: (_params, context) => ({ devices: listOf(context) }),

    core_user_enable_device: ({ deviceid, enable }, context) => {
      const device = listOf(context).find(({ id }) => id === deviceid);
      if (!device) {
        throw new PracticeError('nosuchdevice', 'This device is no longer registered.');
      }
      // listOf has just stored a choice for each device it returned, so both lookups find
      // something. The device itself is a merged copy, and a change to that would be lost.
      choices.get(context.user)!.get(device.pushid)!.enable = enable;

      return {};
    },
  },
});

function listOf({ world, site, user }: PracticeContext): AddonMessageOutputAirnotifierDeviceRecord[] {
  const chosen = choices.get(user) ?? new Map<string, { id: number; enable: boolean }>();
  choices.set(user, chosen);

  return devicesOf(user, site).map(({ pushid, model }) => {
    const choice = chosen.get(pushid) ?? { id: world.nextId(), enable: true };
    chosen.set(pushid, choice);

    return { pushid, model, ...choice };
  });
}
