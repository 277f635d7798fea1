import { CoreTranslatePipe } from './translate';

/** The shared pipes, for the `imports` of a screen. */
export const CorePipesModule = [
  CoreTranslatePipe,
] as const;

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreTranslatePipe } from './translate';
