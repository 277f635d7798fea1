import { CoreBytesToSizePipe } from './bytes-to-size';
import { CoreCreateLinksPipe } from './create-links';
import { CoreDateDayOrTimePipe } from './date-day-or-time';
import { CoreDurationPipe } from './duration';
import { CoreFormatDatePipe } from './format-date';
import { CoreNoTagsPipe } from './no-tags';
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
  CoreSecondsToHMSPipe,
  CoreTimeAgoPipe,
  CoreToLocaleStringPipe,
  CoreTranslatePipe,
] as const;

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreBytesToSizePipe } from './bytes-to-size';
export { CoreCreateLinksPipe } from './create-links';
export { CoreDateDayOrTimePipe } from './date-day-or-time';
export { CoreDurationPipe } from './duration';
export { CoreFormatDatePipe } from './format-date';
export { CoreNoTagsPipe } from './no-tags';
export { CoreSecondsToHMSPipe } from './seconds-to-hms';
export { CoreTimeAgoPipe } from './time-ago';
export { CoreToLocaleStringPipe } from './to-locale-string';
export { CoreTranslatePipe } from './translate';
