import { definePractice } from '@site/practice';

import type { CoreFilterActiveRecord } from './server';

/** A course that shows all languages of its texts. */
const ALL_LANGUAGES = 3;

export default definePractice({
  functions: {
    core_filter_get_active_filters: (): CoreFilterActiveRecord => ({
      filters: ['multilang', 'mathematics', 'links'],
      contexts: [{ contextlevel: 'course', instanceid: ALL_LANGUAGES, filters: ['mathematics', 'links'] }],
    }),
  },
});
