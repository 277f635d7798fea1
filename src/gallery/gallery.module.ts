import { NgModule, inject } from '@angular/core';

import { CoreMainMenuDelegate } from '@core/mainmenu/providers/delegate';
import { CoreConfigProvider } from '@providers/config';
import { CorePagesProvider } from '@providers/nav/pages';
import { CorePackagesProvider } from '@providers/packages/packages';

import { DETAIL_PAGES, GALLERY_PAGES } from './pages';

@NgModule()
export class GalleryModule {
  constructor() {
    const menu = inject(CoreMainMenuDelegate);
    const config = inject(CoreConfigProvider);

    inject(CorePagesProvider).register({
      ...GALLERY_PAGES,
      ...DETAIL_PAGES,
      GalleryIndexPage: () => import('./pages/index').then((m) => m.GalleryIndexPage),
    });
    inject(CorePackagesProvider).registerResults(
      'lesson',
      async () => (values, setting) => config.set(setting, JSON.stringify(values)),
    );
    menu.registerHandler({
      name: 'Gallery',
      priority: 100,
      getDisplayData: () => ({ title: 'Gallery', icon: 'apps', page: 'GalleryIndexPage' }),
    });
    menu.registerHandler({
      name: 'GalleryNotes',
      priority: 50,
      getDisplayData: () => ({
        title: 'Notes',
        icon: 'create',
        page: 'GalleryEntryPage',
        pageParams: { name: 'Notes' },
        badge: 2,
      }),
    });
  }
}
