import { definePractice } from '@site/practice';
import type { PracticeSite } from '@site/server';
import type { PracticeUser } from '@site/world';

import type { CorePushDeviceRecord } from './server';

/** The devices of each user, by the token with which they were listed. */
const devices = new WeakMap<PracticeUser, Map<string, CorePushDeviceRecord>>();

/** A device is listed for as long as its login lasts. */
export function devicesOf(user: PracticeUser, site: PracticeSite): CorePushDeviceRecord[] {
  return [...(devices.get(user) ?? [])].filter(([token]) => site.tokens.has(token)).map(([, device]) => device);
}

export default definePractice({
  functions: {
    core_user_add_device: (device, { user, token = '' }) => {
      devices.set(user, new Map([...(devices.get(user) ?? []), [token, device]]));

      return {};
    },
  },
});
