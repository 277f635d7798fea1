import { Injectable, type Injector, type Type } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

/** Shows one kind of thing that can carry tags. */
export interface CoreTagAreaHandler extends CoreDelegateHandler {
  /** The two names by which the site calls the kind. */
  component: string;
  itemType: string;
  /** Translation key of what users call it. */
  nameKey: string;
  /** Makes what the component takes as `items` of what the site gives. */
  parseContent(items: any[]): unknown[] | Promise<unknown[]>;
  getComponent(injector: Injector): Type<unknown> | Promise<Type<unknown>>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreTagAreaDelegate: CoreTagAreaHandler;
  }
}

/** Through it features say how what is theirs is shown among the things that carry a tag. */
@Injectable({ providedIn: 'root' })
export class CoreTagAreaDelegate extends CoreDelegate<CoreTagAreaHandler> {
  constructor() {
    super('CoreTagAreaDelegate');
  }

  hasHandler(component: string, itemType: string): boolean {
    return !!this.find(component, itemType);
  }

  /** Empty when no feature knows the kind. */
  getNameKey(component: string, itemType: string): string {
    return this.find(component, itemType)?.nameKey ?? '';
  }

  async parseContent(component: string, itemType: string, items: object[]): Promise<unknown[] | undefined> {
    return this.find(component, itemType)?.parseContent(items);
  }

  async getComponent(component: string, itemType: string, injector: Injector): Promise<Type<unknown> | undefined> {
    return this.find(component, itemType)?.getComponent(injector);
  }

  private find(component: string, itemType: string): CoreTagAreaHandler | undefined {
    return Object.values(this.getEnabledHandlers()).find(
      (handler) => handler.component === component && handler.itemType === itemType,
    );
  }
}
