import { inject } from '@angular/core';

import { CoreNavController } from '@providers/nav/nav-controller';

/** The stack on which a part of a page opens others. */
export function injectPageNav(): () => CoreNavController | undefined {
  const nav = inject(CoreNavController, { optional: true });

  return () => nav ?? undefined;
}
