import { CoreChartComponent } from './chart/chart';
import { CoreChronoComponent } from './chrono/chrono';
import { CoreContextMenuComponent } from './context-menu/context-menu';
import { CoreContextMenuItemComponent } from './context-menu/context-menu-item';
import { CoreDynamicComponent } from './dynamic-component/dynamic-component';
import { CoreEmptyBoxComponent } from './empty-box/empty-box';
import { CoreIconComponent } from './icon/icon';
import { CoreInfiniteLoadingComponent } from './infinite-loading/infinite-loading';
import { CoreLoadingComponent } from './loading/loading';
import { CoreNavComponent } from './nav/nav';
import { CoreNavBarButtonsComponent } from './navbar-buttons/navbar-buttons';
import { CoreNavigationBarComponent } from './navigation-bar/navigation-bar';
import { CoreProgressBarComponent } from './progress-bar/progress-bar';
import { CoreRefresherComponent } from './refresher/refresher';
import { CoreSearchBoxComponent } from './search-box/search-box';
import { CoreShowPasswordComponent } from './show-password/show-password';
import { CoreSplitViewComponent } from './split-view/split-view';
import { CoreTabComponent } from './tabs/tab';
import { CoreTabsComponent } from './tabs/tabs';
import { CoreTimerComponent } from './timer/timer';

/** The shared components, for the `imports` of a screen. A build keeps only those that its template uses. */
export const CoreComponentsModule = [
  CoreChartComponent,
  CoreChronoComponent,
  CoreContextMenuComponent,
  CoreContextMenuItemComponent,
  CoreDynamicComponent,
  CoreEmptyBoxComponent,
  CoreIconComponent,
  CoreInfiniteLoadingComponent,
  CoreLoadingComponent,
  CoreNavComponent,
  CoreNavBarButtonsComponent,
  CoreNavigationBarComponent,
  CoreProgressBarComponent,
  CoreRefresherComponent,
  CoreSearchBoxComponent,
  CoreShowPasswordComponent,
  CoreSplitViewComponent,
  CoreTabComponent,
  CoreTabsComponent,
  CoreTimerComponent,
] as const;

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreChartComponent } from './chart/chart';
export { CoreChronoComponent } from './chrono/chrono';
export { CoreContextMenuComponent } from './context-menu/context-menu';
export { CoreContextMenuItemComponent } from './context-menu/context-menu-item';
export { CoreDynamicComponent } from './dynamic-component/dynamic-component';
export { CoreEmptyBoxComponent } from './empty-box/empty-box';
export { CoreIconComponent } from './icon/icon';
export { CoreInfiniteLoadingComponent } from './infinite-loading/infinite-loading';
export { CoreLoadingComponent } from './loading/loading';
export { CoreNavComponent } from './nav/nav';
export { CoreNavBarButtonsComponent } from './navbar-buttons/navbar-buttons';
export { CoreNavigationBarComponent } from './navigation-bar/navigation-bar';
export { CoreProgressBarComponent } from './progress-bar/progress-bar';
export { CoreRefresherComponent } from './refresher/refresher';
export { CoreSearchBoxComponent } from './search-box/search-box';
export { CoreShowPasswordComponent } from './show-password/show-password';
export { CoreSplitViewComponent } from './split-view/split-view';
export { CoreTabComponent } from './tabs/tab';
export { CoreTabsComponent } from './tabs/tabs';
export { CoreTimerComponent } from './timer/timer';
