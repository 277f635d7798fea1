import { CoreCompileHtmlComponent } from './compile-html';

/** For the `imports` of a screen that shows templates of the site. */
export const CoreCompileHtmlComponentModule = [CoreCompileHtmlComponent] as const;

export { CoreCompileHtmlComponent } from './compile-html';
