import { CoreAttachmentsComponent } from './attachments/attachments';
import { CoreBSTooltipComponent } from './bs-tooltip/bs-tooltip';
import { CoreChartComponent } from './chart/chart';
import { CoreChronoComponent } from './chrono/chrono';
import { CoreContextMenuComponent } from './context-menu/context-menu';
import { CoreContextMenuItemComponent } from './context-menu/context-menu-item';
import { CoreDownloadRefreshComponent } from './download-refresh/download-refresh';
import { CoreDynamicComponent } from './dynamic-component/dynamic-component';
import { CoreEmptyBoxComponent } from './empty-box/empty-box';
import { CoreFileComponent } from './file/file';
import { CoreFilesComponent } from './files/files';
import { CoreGroupSelectorComponent } from './group-selector/group-selector';
import { CoreIconComponent } from './icon/icon';
import { CoreIframeComponent } from './iframe/iframe';
import { CoreInfiniteLoadingComponent } from './infinite-loading/infinite-loading';
import { CoreInputErrorsComponent } from './input-errors/input-errors';
import { CoreLoadedComponent } from './loaded/loaded';
import { CoreLoadingComponent } from './loading/loading';
import { CoreLocalFileComponent } from './local-file/local-file';
import { CoreMarkRequiredComponent } from './mark-required/mark-required';
import { CoreNavComponent } from './nav/nav';
import { CoreNavBarButtonsComponent } from './navbar-buttons/navbar-buttons';
import { CoreNavigationBarComponent } from './navigation-bar/navigation-bar';
import { CoreOfflineItemComponent } from './offline-item/offline-item';
import { CoreProgressBarComponent } from './progress-bar/progress-bar';
import { CoreRecaptchaComponent } from './recaptcha/recaptcha';
import { CoreRefresherComponent } from './refresher/refresher';
import { CoreRichTextEditorComponent } from './rich-text-editor/rich-text-editor';
import { CoreSearchBoxComponent } from './search-box/search-box';
import { CoreSendMessageFormComponent } from './send-message-form/send-message-form';
import { CoreShowPasswordComponent } from './show-password/show-password';
import { CoreSitePickerComponent } from './site-picker/site-picker';
import { CoreSplitViewComponent } from './split-view/split-view';
import { CoreStyleComponent } from './style/style';
import { CoreTabComponent } from './tabs/tab';
import { CoreTabsComponent } from './tabs/tabs';
import { CoreTimerComponent } from './timer/timer';

/** The shared components, for the `imports` of a screen. A build keeps only those that its template uses. */
export const CoreComponentsModule = [
  CoreAttachmentsComponent,
  CoreBSTooltipComponent,
  CoreChartComponent,
  CoreChronoComponent,
  CoreContextMenuComponent,
  CoreContextMenuItemComponent,
  CoreDownloadRefreshComponent,
  CoreDynamicComponent,
  CoreEmptyBoxComponent,
  CoreFileComponent,
  CoreFilesComponent,
  CoreGroupSelectorComponent,
  CoreIconComponent,
  CoreIframeComponent,
  CoreInfiniteLoadingComponent,
  CoreInputErrorsComponent,
  CoreLoadedComponent,
  CoreLoadingComponent,
  CoreLocalFileComponent,
  CoreMarkRequiredComponent,
  CoreNavComponent,
  CoreNavBarButtonsComponent,
  CoreNavigationBarComponent,
  CoreOfflineItemComponent,
  CoreProgressBarComponent,
  CoreRecaptchaComponent,
  CoreRefresherComponent,
  CoreRichTextEditorComponent,
  CoreSearchBoxComponent,
  CoreSendMessageFormComponent,
  CoreShowPasswordComponent,
  CoreSitePickerComponent,
  CoreSplitViewComponent,
  CoreStyleComponent,
  CoreTabComponent,
  CoreTabsComponent,
  CoreTimerComponent,
] as const;

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreAttachmentsComponent } from './attachments/attachments';
export { CoreBSTooltipComponent } from './bs-tooltip/bs-tooltip';
export { CoreChartComponent } from './chart/chart';
export { CoreChronoComponent } from './chrono/chrono';
export { CoreContextMenuComponent } from './context-menu/context-menu';
export { CoreContextMenuItemComponent } from './context-menu/context-menu-item';
export { CoreDownloadRefreshComponent } from './download-refresh/download-refresh';
export { CoreDynamicComponent } from './dynamic-component/dynamic-component';
export { CoreEmptyBoxComponent } from './empty-box/empty-box';
export { CoreFileComponent } from './file/file';
export { CoreFilesComponent } from './files/files';
export { CoreGroupSelectorComponent } from './group-selector/group-selector';
export { CoreIconComponent } from './icon/icon';
export { CoreIframeComponent } from './iframe/iframe';
export { CoreInfiniteLoadingComponent } from './infinite-loading/infinite-loading';
export { CoreInputErrorsComponent } from './input-errors/input-errors';
export { CoreLoadedComponent } from './loaded/loaded';
export { CoreLoadingComponent } from './loading/loading';
export { CoreLocalFileComponent } from './local-file/local-file';
export { CoreMarkRequiredComponent } from './mark-required/mark-required';
export { CoreNavComponent } from './nav/nav';
export { CoreNavBarButtonsComponent } from './navbar-buttons/navbar-buttons';
export { CoreNavigationBarComponent } from './navigation-bar/navigation-bar';
export { CoreProgressBarComponent } from './progress-bar/progress-bar';
export { CoreRecaptchaComponent } from './recaptcha/recaptcha';
export { CoreRefresherComponent } from './refresher/refresher';
export { CoreRichTextEditorComponent } from './rich-text-editor/rich-text-editor';
export { CoreSearchBoxComponent } from './search-box/search-box';
export { CoreSendMessageFormComponent } from './send-message-form/send-message-form';
export { CoreShowPasswordComponent } from './show-password/show-password';
export { CoreSitePickerComponent } from './site-picker/site-picker';
export { CoreSplitViewComponent } from './split-view/split-view';
export { CoreStyleComponent } from './style/style';
export { CoreTabComponent } from './tabs/tab';
export { CoreTabsComponent } from './tabs/tabs';
export { CoreTimerComponent } from './timer/timer';
