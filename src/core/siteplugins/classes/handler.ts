import type { CoreDelegateHandler } from '@providers/delegate';
import type { CoreDelegateHandlers } from '@providers/features';

import type {
  CoreSitePluginsContentRecord,
  CoreSitePluginsHandlerSchema,
  CoreSitePluginsPluginRecord,
} from '../server';

/** What is known of a plugin's handler. */
export interface CoreSitePluginsHandlerRecord {
  siteId: string;
  /** Unique among the handlers of the site. */
  name: string;
  /** Translation key of its title. */
  title: string;
  plugin: CoreSitePluginsPluginRecord;
  handlerName: string;
  handlerSchema: CoreSitePluginsHandlerSchema;
  /** What the plugin has answered at the start. */
  initResult: CoreSitePluginsContentRecord;
  /** A new one is on its way, because the user has other courses now. */
  updating?: Promise<void>;
  /** By the names of their delegates, once one of these has asked. */
  handlers?: Record<string, CoreDelegateHandler>;
}

/** Gives a handler to a delegate, by the delegate's name. */
export type CoreSitePluginsRegister = <Delegate extends keyof CoreDelegateHandlers>(
  delegate: Delegate,
  handler: CoreDelegateHandlers[Delegate],
) => void;

/** A place at which plugins can extend the application. The feature that owns the place brings it. */
export interface CoreSitePluginsKind {
  /** As handler schemas name it: the delegate that is extended. */
  name: string;
  /** All that get a handler, where it isn't that one alone. */
  delegates?: string[];
  /** Without `displaydata` there would be nothing to show. */
  needsDisplayData?: boolean;
  /** Gives what makes handlers for the delegate. */
  load(): Promise<(record: CoreSitePluginsHandlerRecord, register: CoreSitePluginsRegister) => void>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreSitePluginsHelperProvider: CoreSitePluginsKind;
  }
}

/** The name by which a delegate finds the handler: that of the component which it serves, without the prefix. */
export function servedBy({ plugin, handlerSchema }: CoreSitePluginsHandlerRecord, prefix = ''): string {
  return (handlerSchema.tarnelcomponent || plugin.component).replace(prefix, '');
}
