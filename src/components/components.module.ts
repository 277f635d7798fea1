import { CoreAttachmentsComponent } from './attachments/attachments';
import { CoreBSTooltipComponent } from './bs-tooltip/bs-tooltip';
import { CoreChartComponent } from './chart/chart';
import { CoreChronoComponent } from './chrono/chrono';
import { CoreCloseButtonComponent } from './close-button/close-button';
import { CoreContextMenuComponent } from './context-menu/context-menu';
import { CoreContextMenuItemComponent } from './context-menu/context-menu-item';
import { CoreDateFieldComponent } from './date-field/date-field';
import { CoreDownloadRefreshComponent } from './download-refresh/download-refresh';
import { CoreDynamicComponent } from './dynamic-component/dynamic-component';
import { CoreEmptyBoxComponent } from './empty-box/empty-box';
import { CoreFileComponent } from './file/file';
import { CoreFilesComponent } from './files/files';
import { CoreFormComponent } from './form/form';
import { CoreFormStateComponent } from './form/form-state';
import { CoreLockedDirective } from './form/locked';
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
import { CoreSiteListComponent } from './site-list/site-list';
import { CoreSitePickerComponent } from './site-picker/site-picker';
import { CoreSplitViewComponent } from './split-view/split-view';
import { CoreStyleComponent } from './style/style';
import { CoreTabComponent } from './tabs/tab';
import { CoreTabsComponent } from './tabs/tabs';
import { CoreTimerComponent } from './timer/timer';
import { CoreUnsentComponent } from './unsent/unsent';

/** The shared components, for the `imports` of a screen. A build keeps only those that its template uses. */
export const CoreComponentsModule = [
  CoreAttachmentsComponent,
  CoreBSTooltipComponent,
  CoreChartComponent,
  CoreChronoComponent,
  CoreCloseButtonComponent,
  CoreContextMenuComponent,
  CoreContextMenuItemComponent,
  CoreDateFieldComponent,
  CoreDownloadRefreshComponent,
  CoreDynamicComponent,
  CoreEmptyBoxComponent,
  CoreFileComponent,
  CoreFilesComponent,
  CoreFormComponent,
  CoreFormStateComponent,
  CoreLockedDirective,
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
  CoreSiteListComponent,
  CoreSitePickerComponent,
  CoreSplitViewComponent,
  CoreStyleComponent,
  CoreTabComponent,
  CoreTabsComponent,
  CoreTimerComponent,
  CoreUnsentComponent,
] as const;
