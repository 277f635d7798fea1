import { CoreBlockComponent } from './block/block';
import { CoreBlockCourseBlocksComponent } from './course-blocks/course-blocks';
import { CoreBlockOnlyTitleComponent } from './only-title/only-title';
import { CoreBlockPreRenderedComponent } from './pre-rendered/pre-rendered';

/** What shows blocks, for the `imports` of a screen. */
export const CoreBlockComponentsModule = [
  CoreBlockComponent,
  CoreBlockCourseBlocksComponent,
  CoreBlockOnlyTitleComponent,
  CoreBlockPreRenderedComponent,
] as const;
