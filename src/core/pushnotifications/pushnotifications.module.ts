import { NgModule, inject } from '@angular/core';

import { CorePushNotificationsProvider } from './providers/pushnotifications';

@NgModule()
export class CorePushNotificationsModule {
  constructor() {
    inject(CorePushNotificationsProvider).watch();
  }
}
