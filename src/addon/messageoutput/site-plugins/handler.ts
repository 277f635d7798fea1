/*
 * Turns the record of a plugin's handler into a message output handler and registers it, with the
 * processor name taken from the record by way of the prefix 'message_'.
 */
import {
  type CoreSitePluginsHandlerRecord,
  type CoreSitePluginsRegister,
  servedBy,
} from '@core/siteplugins/classes/handler';
import { displayOf, pluginPage } from '@core/siteplugins/classes/kinds';

/** The settings of an output that a plugin brings. */
export function registerMessageOutputHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  const { title: label, icon } = displayOf(record);
  register('AddonMessageOutputDelegate', {
    name: record.name,
    processorName: servedBy(record, 'message_'),
    // The page target is spread last, so its fields would win over others of the same name.
    // Without a priority in the schema, 0 is used.
    getDisplayData: () => ({ label, icon, priority: record.handlerSchema.priority ?? 0, ...pluginPage(record) }),
  });
}
