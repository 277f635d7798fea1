import { CoreUserProfileFieldComponent } from './profile-field/profile-field';
import { CoreUserAvatarComponent } from './user-avatar/user-avatar';

/** What other features show users with. */
export const CoreUserComponentsModule = [CoreUserAvatarComponent, CoreUserProfileFieldComponent] as const;
