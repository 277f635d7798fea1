import { CoreAutoFocusDirective } from './auto-focus';
import { CoreAutoRowsDirective } from './auto-rows';
import { CoreBackButtonDirective } from './back-button';
import { CoreDownloadFileDirective } from './download-file';
import { CoreExternalContentDirective } from './external-content';
import { CoreFabDirective } from './fab';
import { CoreFillDirective } from './fill';
import { CoreFormatTextDirective } from './format-text/format-text';
import { CoreKeepKeyboardDirective } from './keep-keyboard';
import { CoreLandmarkDirective } from './landmark';
import { CoreLinkDirective } from './link';
import { CoreLongPressDirective } from './long-press';
import { CoreNumberDirective } from './number';
import { CoreSupressEventsDirective } from './supress-events';
import { CoreUserLinkDirective } from './user-link';
import { CoreVirtualForDirective } from './virtual-for';

/** The shared directives, for the `imports` of a screen. */
export const CoreDirectivesModule = [
  CoreAutoFocusDirective,
  CoreAutoRowsDirective,
  CoreBackButtonDirective,
  CoreDownloadFileDirective,
  CoreExternalContentDirective,
  CoreFabDirective,
  CoreFillDirective,
  CoreFormatTextDirective,
  CoreKeepKeyboardDirective,
  CoreLandmarkDirective,
  CoreLinkDirective,
  CoreLongPressDirective,
  CoreNumberDirective,
  CoreSupressEventsDirective,
  CoreUserLinkDirective,
  CoreVirtualForDirective,
] as const;
