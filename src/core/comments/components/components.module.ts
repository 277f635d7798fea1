import { CoreCommentsCommentsComponent } from './comments/comments';

/** What other features show comments with. */
export const CoreCommentsComponentsModule = [CoreCommentsCommentsComponent] as const;
