import { Injectable } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '../delegate';

export interface CoreFilterOptions {
  /** The result is plain text. */
  clean?: boolean;
  /** Together with `clean`: it has no line breaks. */
  singleLine?: boolean;
  /** False: the site's filters leave the text alone. One of its languages is chosen all the same. */
  filter?: boolean;
  /** The server has not run the site's filters on the text. */
  wsNotFiltered?: boolean;
  courseId?: number | string | null;
}

/** Does on the device what a filter of the server needs done there. Its name is that of the server's filter. */
export interface CoreFilterHandler extends CoreDelegateHandler {
  /** Whether the text holds anything for the filter. It is asked for every text, so it has to be quick. */
  appliesTo(text: string, options: CoreFilterOptions): boolean;
  /** The text would stand there several times without it. */
  isAlwaysOn?: boolean;
  filter?(text: string, options: CoreFilterOptions): string | Promise<string>;
  /** Works on a text that stands on the screen. */
  handleElement?(element: HTMLElement): void | Promise<void>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreFilterDelegate: CoreFilterHandler;
  }
}

/** Knows the site's text filters that need work on the device. */
@Injectable({ providedIn: 'root' })
export class CoreFilterDelegate extends CoreDelegate<CoreFilterHandler> {
  constructor() {
    super('CoreFilterDelegate');
  }

  /** A handler whether or not the current site has switched it on. */
  getHandler(name: string): CoreFilterHandler | undefined {
    return this.getRegisteredHandler(name);
  }

  /** The enabled handlers that have something to do in a text. */
  getHandlersFor(text: string, options: CoreFilterOptions): CoreFilterHandler[] {
    return Object.values(this.getEnabledHandlers()).filter(
      (handler) => isWanted(handler, options) && handler.appliesTo(text, options),
    );
  }
}

/** Whether the filter is to work on a text with these options. */
export function isWanted({ isAlwaysOn }: CoreFilterHandler, { filter }: CoreFilterOptions): boolean {
  return filter !== false || !!isAlwaysOn;
}
