import { CoreUserProfileFieldComponent } from './profile-field/profile-field';
import { CoreTalkMessageComponent } from './talk/talk-message';
import { CoreTalkComponent } from './talk/talk';
import { CoreUserAvatarComponent } from './user-avatar/user-avatar';

/** What other features show users with, and what these say. */
export const CoreUserComponentsModule = [
  CoreTalkComponent,
  CoreTalkMessageComponent,
  CoreUserAvatarComponent,
  CoreUserProfileFieldComponent,
] as const;
