import { CoreAutoFocusDirective } from './auto-focus';
import { CoreBackButtonDirective } from './back-button';

/** The shared directives, for the `imports` of a screen. */
export const CoreDirectivesModule = [
  CoreAutoFocusDirective,
  CoreBackButtonDirective,
] as const;

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreAutoFocusDirective } from './auto-focus';
export { CoreBackButtonDirective } from './back-button';
