/*
 * Registers the filters for languages, links and formulas with the filter delegate. The first two
 * are at hand at once, while the code for formulas is imported lazily, through `mathematics()`.
 */
import { inject } from '@angular/core';

import { type CoreFeature, lazyService } from '@providers/features';

import { CoreFilterLinksHandler } from './handlers/links';
import { SIGNS } from './handlers/mathematics-signs';
import { CoreFilterMultilangHandler } from './handlers/multilang';

export const CoreFilterModule: CoreFeature = {
  handlers: {
    CoreFilterDelegate: () => {
      const mathematics = lazyService(() => import('./handlers/mathematics').then((m) => m.CoreFilterMathematics));

      return [
        inject(CoreFilterMultilangHandler),
        new CoreFilterLinksHandler(),
        {
          name: 'mathematics',
          // Needs only the small pattern from `mathematics-signs`, so asking whether a text has
          // formulas doesn't load the typesetting code.
          appliesTo: (text) => SIGNS.test(text),
          handleElement: async (element) => (await mathematics()).typeset(element),
        },
      ];
    },
  },
};
