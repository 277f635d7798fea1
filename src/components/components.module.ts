import { CoreAttachmentsComponent } from './attachments/attachments';
import { CoreDownloadRefreshComponent } from './download-refresh/download-refresh';
import { CoreFileComponent } from './file/file';
import { CoreFilesComponent } from './files/files';
import { CoreIconComponent } from './icon/icon';
import { CoreIframeComponent } from './iframe/iframe';
import { CoreInputErrorsComponent } from './input-errors/input-errors';
import { CoreLoadingComponent } from './loading/loading';
import { CoreLocalFileComponent } from './local-file/local-file';
import { CoreMarkRequiredComponent } from './mark-required/mark-required';
import { CoreNavComponent } from './nav/nav';
import { CoreRecaptchaComponent } from './recaptcha/recaptcha';
import { CoreRichTextEditorComponent } from './rich-text-editor/rich-text-editor';
import { CoreSendMessageFormComponent } from './send-message-form/send-message-form';
import { CoreShowPasswordComponent } from './show-password/show-password';
import { CoreSitePickerComponent } from './site-picker/site-picker';

/** The shared components, for the `imports` of a screen. A build keeps only those that its template uses. */
export const CoreComponentsModule = [
  CoreAttachmentsComponent,
  CoreDownloadRefreshComponent,
  CoreFileComponent,
  CoreFilesComponent,
  CoreIconComponent,
  CoreIframeComponent,
  CoreInputErrorsComponent,
  CoreLoadingComponent,
  CoreLocalFileComponent,
  CoreMarkRequiredComponent,
  CoreNavComponent,
  CoreRecaptchaComponent,
  CoreRichTextEditorComponent,
  CoreSendMessageFormComponent,
  CoreShowPasswordComponent,
  CoreSitePickerComponent,
] as const;

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreAttachmentsComponent } from './attachments/attachments';
export { CoreDownloadRefreshComponent } from './download-refresh/download-refresh';
export { CoreFileComponent } from './file/file';
export { CoreFilesComponent } from './files/files';
export { CoreIconComponent } from './icon/icon';
export { CoreIframeComponent } from './iframe/iframe';
export { CoreInputErrorsComponent } from './input-errors/input-errors';
export { CoreLoadingComponent } from './loading/loading';
export { CoreLocalFileComponent } from './local-file/local-file';
export { CoreMarkRequiredComponent } from './mark-required/mark-required';
export { CoreNavComponent } from './nav/nav';
export { CoreRecaptchaComponent } from './recaptcha/recaptcha';
export { CoreRichTextEditorComponent } from './rich-text-editor/rich-text-editor';
export { CoreSendMessageFormComponent } from './send-message-form/send-message-form';
export { CoreShowPasswordComponent } from './show-password/show-password';
export { CoreSitePickerComponent } from './site-picker/site-picker';
