import { CoreIconComponent } from './icon/icon';
import { CoreLoadingComponent } from './loading/loading';
import { CoreNavComponent } from './nav/nav';
import { CoreShowPasswordComponent } from './show-password/show-password';

/** The shared components, for the `imports` of a screen. A build keeps only those that its template uses. */
export const CoreComponentsModule = [
  CoreIconComponent,
  CoreLoadingComponent,
  CoreNavComponent,
  CoreShowPasswordComponent,
] as const;

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreIconComponent } from './icon/icon';
export { CoreLoadingComponent } from './loading/loading';
export { CoreNavComponent } from './nav/nav';
export { CoreShowPasswordComponent } from './show-password/show-password';
