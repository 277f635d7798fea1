import { inject } from '@angular/core';

import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreNavController } from '@providers/nav/nav-controller';

/** The stack on which a part of a page opens others. Inside a split view they cover both panes. */
export function injectPageNav(): () => CoreNavController | undefined {
  const nav = inject(CoreNavController, { optional: true });
  const splitView = inject(CoreSplitViewComponent, { optional: true });

  return () => splitView?.getMasterNav() ?? nav ?? undefined;
}
