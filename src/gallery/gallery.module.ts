import { NgModule, inject } from '@angular/core';

import { CoreMainMenuDelegate, type CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';
import { CorePagesProvider } from '@providers/nav/pages';

import { DETAIL_PAGES, GALLERY_PAGES } from './pages';

/** An entry that counts something first. */
function getEntry(title: string): CoreMainMenuHandlerData {
  const entry: CoreMainMenuHandlerData = { title, icon: 'leaf', page: 'GalleryIndexPage', showBadge: true, loading: true };
  setTimeout(() => Object.assign(entry, { loading: false, badge: title.length }), 500);

  return entry;
}

@NgModule()
export class GalleryModule {
  constructor() {
    const menu = inject(CoreMainMenuDelegate);

    inject(CorePagesProvider).register({
      ...GALLERY_PAGES,
      ...DETAIL_PAGES,
      GalleryIndexPage: () => import('./pages/index').then((m) => m.GalleryIndexPage),
    });
    menu.registerHandler({
      name: 'Gallery',
      priority: 100,
      isEnabled: () => true,
      getDisplayData: () => ({ title: 'Gallery', icon: 'apps', page: 'GalleryIndexPage' }),
    });
    // More than a phone has room for.
    ['Birds', 'Clouds', 'Rivers', 'Stars', 'Stones'].forEach((title, index) =>
      menu.registerHandler({ name: title, priority: -index, getDisplayData: () => getEntry(title) }),
    );
  }
}
