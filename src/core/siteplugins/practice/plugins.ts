import type { PracticeContext } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import type {
  CoreSitePluginsContentRecord,
  CoreSitePluginsHandlerSchema,
  CoreSitePluginsPluginRecord,
} from '../server';

/** A plugin as its server side sees it. */
export interface PracticePlugin extends Omit<CoreSitePluginsPluginRecord, 'handlers' | 'parsedHandlers'> {
  handlers: Record<string, CoreSitePluginsHandlerSchema>;
  /** What the application can ask it for. Each checks who asks, like every other function of a site. */
  methods: Record<string, (args: any, context: PracticeContext) => CoreSitePluginsContentRecord>;
}

declare module '@site/world' {
  interface PracticeWorld {
    plugins?: PracticePlugin[];
  }
}

export function addPlugin(world: PracticeWorld, plugin: PracticePlugin): void {
  world.plugins = [...(world.plugins ?? []), plugin];
}
