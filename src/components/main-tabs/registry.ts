import type { CoreMainTabComponent } from './main-tab';

/** Where the tabs of a main menu sign in. */
export abstract class CoreMainTabs {
  abstract add(tab: CoreMainTabComponent): void;
  abstract remove(tab: CoreMainTabComponent): void;
}
