import { inject } from '@angular/core';

import { type CoreFeature, lazyService } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';

export const CorePushNotificationsModule: CoreFeature = {
  start: () => {
    const push = lazyService(() =>
      import('./providers/pushnotifications').then((m) => m.CorePushNotificationsProvider),
    );
    // The device keeps what it has received until somebody listens.
    void inject(CoreInitDelegate)
      .ready()
      .then(async () => (await push()).watch());
  },
};
