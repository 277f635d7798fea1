import { CoreTagFeedComponent } from './feed/feed';
import { CoreTagListComponent } from './list/list';

/** What other features show tags with. */
export const CoreTagComponentsModule = [CoreTagFeedComponent, CoreTagListComponent] as const;
