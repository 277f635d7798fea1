import { inject } from '@angular/core';

import type { CoreFeature } from '@providers/features';

import { CoreFilterLinksHandler } from './handlers/links';
import { CoreFilterMathematicsHandler } from './handlers/mathematics';
import { CoreFilterMultilangHandler } from './handlers/multilang';

export const CoreFilterModule: CoreFeature = {
  handlers: {
    CoreFilterDelegate: () => [
      inject(CoreFilterMultilangHandler),
      new CoreFilterLinksHandler(),
      inject(CoreFilterMathematicsHandler),
    ],
  },
};
