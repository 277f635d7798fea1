import type { CorePageParams } from '@classes/pages';

import type { CoreSitePluginsHandlerRecord, CoreSitePluginsRegister } from './handler';

/** Opens what the method of a handler has to show, on a page of its own. */
export function pluginPage(
  { title, plugin, handlerSchema, initResult }: CoreSitePluginsHandlerRecord,
  args: Record<string, unknown> = {},
): { page: 'CoreSitePluginsPluginPage'; pageParams: CorePageParams['CoreSitePluginsPluginPage'] } {
  return {
    page: 'CoreSitePluginsPluginPage',
    pageParams: { title, component: plugin.component, method: handlerSchema.method, args, initResult },
  };
}

/** What entries of lists look like. */
export function displayOf({ title, handlerSchema }: CoreSitePluginsHandlerRecord): {
  title: string;
  icon: string;
  class: string;
} {
  const { icon = '', class: cssClass = '' } = handlerSchema.displaydata ?? {};

  return { title, icon, class: cssClass };
}

export function registerMainMenuHandler(record: CoreSitePluginsHandlerRecord, register: CoreSitePluginsRegister): void {
  const { name, handlerSchema } = record;
  register('CoreMainMenuDelegate', {
    name,
    priority: handlerSchema.priority,
    getDisplayData: () => {
      const display = displayOf(record);

      // A tab has nothing else to show on a phone.
      return { ...display, icon: display.icon || 'fa-puzzle-piece', ...pluginPage(record) };
    },
  });
}

export function registerSettingsHandler(record: CoreSitePluginsHandlerRecord, register: CoreSitePluginsRegister): void {
  const { page, pageParams: params } = pluginPage(record);
  register('CoreSettingsDelegate', {
    name: record.name,
    getDisplayData: () => ({ ...displayOf(record), page, params }),
  });
}
