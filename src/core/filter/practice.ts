import { definePractice } from '@site/practice';

import type { CoreFilterActiveRecord } from './server';

/** A course that shows all languages of its texts. */
const ALL_LANGUAGES = 3;

export default definePractice({
  functions: {
    core_filter_get_active_filters: ({ courseid }): CoreFilterActiveRecord => ({
      filters: courseid === ALL_LANGUAGES ? ['mathematics', 'links'] : ['multilang', 'mathematics', 'links'],
      modules: [],
    }),
  },
});
