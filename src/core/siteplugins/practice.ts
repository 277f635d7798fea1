/*
 * Defines a practice site whose plugins are kept in its world. content() adds them, and the two
 * tool functions then list them or run one of their methods by name.
 */
import { PracticeError, definePractice } from '@site/practice';

import { LAB_FUNCTIONS, addLab } from './practice/lab';
import { addPlaces } from './practice/places';
import type {} from './server';

/** A site with plugins of its own. */
export default definePractice({
  laterFunctions: ['tool_mobile_get_plugins', 'tool_mobile_get_plugin_content'],
  rights: { 'lab:book': ['student'], 'lab:viewnames': ['assistant', 'teacher'] },

  functions: {
    // Methods are functions and can't be sent, so they are dropped. The handlers leave as a JSON
    // string.
    tool_mobile_get_plugins: (_, { world }) => ({
      plugins: (world.plugins ?? []).map(({ methods: _methods, handlers, ...plugin }) => ({
        ...plugin,
        handlers: JSON.stringify(handlers),
      })),
    }),

    tool_mobile_get_plugin_content: ({ component, method, args }, context) => {
      // Object.hasOwn keeps inherited names such as toString from counting as methods.
      const plugin = context.world.plugins?.find(
        ({ component: candidate, methods }) => candidate === component && Object.hasOwn(methods, method),
      );
      if (!plugin) {
        throw new PracticeError('unknownplugin', 'This part of the site is no longer there.');
      }

      return plugin.methods[method](args, context);
    },

    ...LAB_FUNCTIONS,
  },

  content(world) {
    addLab(world);
    addPlaces(world);
  },
});
