import { CoreBytesToSizePipe } from './bytes-to-size';
import { CoreCreateLinksPipe } from './create-links';
import { CoreDateDayOrTimePipe } from './date-day-or-time';
import { CoreDurationPipe } from './duration';
import { CoreFormatDatePipe } from './format-date';
import { CoreNoTagsPipe } from './no-tags';
import { CorePlainPipe } from './plain';
import { CoreSecondsToHMSPipe } from './seconds-to-hms';
import { CoreTimeAgoPipe } from './time-ago';
import { CoreToLocaleStringPipe } from './to-locale-string';
import { CoreTranslatePipe } from './translate';

/** The shared pipes, for the `imports` of a screen. */
export const CorePipesModule = [
  CoreBytesToSizePipe,
  CoreCreateLinksPipe,
  CoreDateDayOrTimePipe,
  CoreDurationPipe,
  CoreFormatDatePipe,
  CoreNoTagsPipe,
  CorePlainPipe,
  CoreSecondsToHMSPipe,
  CoreTimeAgoPipe,
  CoreToLocaleStringPipe,
  CoreTranslatePipe,
] as const;
