import { Injectable, type Injector, type Type } from '@angular/core';

import type { CorePageTarget } from '@classes/pages';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import type { CoreBlockBaseComponent } from '../classes/base-component';
import type { CoreBlockRecord } from '../server';

export type CoreBlockHandlerData = {
  /** A translation key. */
  title: string;
  class?: string;
  component: Type<CoreBlockBaseComponent>;
} & (
  | { link?: undefined; linkParams?: undefined }
  /** The page that a block without content opens. */
  | CorePageTarget<'link', 'linkParams'>
);

export interface CoreBlockHandler extends CoreDelegateHandler {
  /** The type of block that the handler answers for. */
  blockName: string;
  getDisplayData(
    injector: Injector,
    block: CoreBlockRecord,
    contextLevel: string,
    instanceId: number,
  ): CoreBlockHandlerData | Promise<CoreBlockHandlerData>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreBlockDelegate: CoreBlockHandler;
  }
}

/** Knows how each type of block is shown. */
@Injectable({ providedIn: 'root' })
export class CoreBlockDelegate extends CoreDelegate<CoreBlockHandler> {
  protected override readonly handlerKey = 'blockName';

  constructor() {
    super('CoreBlockDelegate');
  }

  /** Nothing when no enabled handler shows blocks of this type. */
  async getDisplayDataFor(
    injector: Injector,
    block: CoreBlockRecord,
    contextLevel: string,
    instanceId: number,
  ): Promise<CoreBlockHandlerData | undefined> {
    await this.handlersLoaded();

    return this.getEnabledHandler(block.name)?.getDisplayData(injector, block, contextLevel, instanceId);
  }
}
