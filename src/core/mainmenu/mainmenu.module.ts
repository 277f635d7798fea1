import { NgModule, inject } from '@angular/core';

import { CorePagesProvider } from '@providers/nav/pages';

@NgModule()
export class CoreMainMenuModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreMainMenuPage: () => import('./pages/menu/menu').then((m) => m.CoreMainMenuPage),
      CoreMainMenuMorePage: () => import('./pages/more/more').then((m) => m.CoreMainMenuMorePage),
      CoreMainMenuUnsentPage: () => import('./pages/unsent/unsent').then((m) => m.CoreMainMenuUnsentPage),
    });
  }
}
