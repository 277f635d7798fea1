import { definePractice } from '@site/practice';
import type { PracticeUser } from '@site/world';

import type { CorePushDeviceRecord } from './server';

/** The devices of each user, by the id that the push service has given them. */
const devices = new WeakMap<PracticeUser, Map<string, CorePushDeviceRecord>>();

export function devicesOf(user: PracticeUser): Map<string, CorePushDeviceRecord> {
  const known = devices.get(user) ?? new Map<string, CorePushDeviceRecord>();
  devices.set(user, known);

  return known;
}

export default definePractice({
  functions: {
    core_user_add_device: (device, { user }) => {
      devicesOf(user).set(device.pushid, device);

      return {};
    },
    core_user_remove_device: ({ pushid }, { user }) => {
      devicesOf(user).delete(pushid);

      return {};
    },
  },
});
