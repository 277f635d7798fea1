/*
 * Registers a plugin's block type with the block delegate. The `type` in the display data picks
 * the component, which is imported only when a block asks for its display data.
 */
import type { Type } from '@angular/core';

import type { CoreBlockBaseComponent } from '@core/block/classes/base-component';

import { type CoreSitePluginsHandlerRecord, type CoreSitePluginsRegister, servedBy } from './handler';

type Component = () => Promise<Type<CoreBlockBaseComponent>>;

const COMPONENTS: Record<string, Component> = {
  title: () =>
    import('../components/only-title-block/only-title-block').then((m) => m.CoreSitePluginsOnlyTitleBlockComponent),
  prerendered: () =>
    import('@core/block/components/pre-rendered/pre-rendered').then((m) => m.CoreBlockPreRenderedComponent),
};
const inPlace: Component = () => import('../components/block/block').then((m) => m.CoreSitePluginsBlockComponent);

/** A type of block. */
export function registerBlockHandler(record: CoreSitePluginsHandlerRecord, register: CoreSitePluginsRegister): void {
  const { name, title, handlerSchema } = record;
  const { class: cssClass, type = '' } = handlerSchema.displaydata ?? {};
  // A missing or unknown type falls back to showing the content in place. `Object.hasOwn` matters
  // because a type such as "constructor" would otherwise find a function inherited by the plain
  // object.
  const component = Object.hasOwn(COMPONENTS, type) ? COMPONENTS[type] : inPlace;
  register('CoreBlockDelegate', {
    name,
    blockName: servedBy(record, 'block_'),
    // Without a class of its own, a block named "html" gets "block_html".
    getDisplayData: async (_injector, block) => ({
      title,
      class: cssClass || `block_${block.name}`,
      component: await component(),
    }),
  });
}
