import type { CorePageLoader } from '@providers/nav/pages';

/** The pages of the gallery by the names under which it lists them. */
export const GALLERY_PAGES = {
  Tabs: () => import('./pages/tabs').then((m) => m.GalleryTabsPage),
  'Split view': () => import('./pages/split').then((m) => m.GallerySplitPage),
  'Lists in tabs': () => import('./pages/split-tabs').then((m) => m.GallerySplitTabsPage),
  'Tabs in a page': () => import('./pages/tabs-inside').then((m) => m.GalleryTabsInsidePage),
  Menus: () => import('./pages/menus').then((m) => m.GalleryMenusPage),
  'Changes in place': () => import('./pages/changes').then((m) => m.GalleryChangesPage),
  Gestures: () => import('./pages/gestures').then((m) => m.GalleryGesturesPage),
  Lists: () => import('./pages/lists').then((m) => m.GalleryListsPage),
  'Long list': () => import('./pages/long-list').then((m) => m.GalleryLongListPage),
  Patterns: () => import('./pages/patterns').then((m) => m.GalleryPatternsPage),
  'Offline work': () => import('./pages/offline').then((m) => m.GalleryOfflinePage),
  Ratings: () => import('./pages/ratings').then((m) => m.GalleryRatingsPage),
  'Grading strategy': () => import('./pages/strategy').then((m) => m.GalleryStrategyPage),
  States: () => import('./pages/states').then((m) => m.GalleryStatesPage),
  'Supplied parts': () => import('./pages/dynamic').then((m) => m.GalleryDynamicPage),
  Clocks: () => import('./pages/clocks').then((m) => m.GalleryClocksPage),
  Form: () => import('./pages/form').then((m) => m.GalleryFormPage),
  Files: () => import('./pages/files').then((m) => m.GalleryFilesPage),
  Packages: () => import('./pages/packages').then((m) => m.GalleryPackagesPage),
  Conversation: () => import('./pages/conversation').then((m) => m.GalleryConversationPage),
  'Templates of sites': () => import('./pages/site-templates').then((m) => m.GallerySiteTemplatesPage),
  'Run-time template': () => import('./pages/run-time').then((m) => m.GalleryRunTimePage),
} satisfies Record<string, CorePageLoader>;

/** Pages that others of the gallery open. */
export const DETAIL_PAGES = {
  GalleryEntryPage: () => import('./pages/entry').then((m) => m.GalleryEntryPage),
} satisfies Record<string, CorePageLoader>;

type GalleryPages = Record<keyof typeof GALLERY_PAGES, {}>;

declare module '@classes/pages' {
  interface CorePageParams extends GalleryPages {
    GalleryIndexPage: {};
  }
}
