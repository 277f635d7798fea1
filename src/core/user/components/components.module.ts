import { CoreUserProfileFieldComponent } from './profile-field/profile-field';
import { CoreTalkMessageComponent } from './talk/talk-message';
import { CoreTalkComponent } from './talk/talk';
import { CoreUserAvatarComponent } from './user-avatar/user-avatar';
import { CoreUserCardComponent } from './user-card/user-card';

/** What other features show users with, and what these say. */
export const CoreUserComponentsModule = [
  CoreTalkComponent,
  CoreTalkMessageComponent,
  CoreUserAvatarComponent,
  CoreUserCardComponent,
  CoreUserProfileFieldComponent,
] as const;
