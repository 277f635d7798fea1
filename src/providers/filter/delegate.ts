import { Injectable } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '../delegate';

export interface CoreFilterOptions {
  /** The result is plain text. */
  clean?: boolean;
  /** Together with `clean`: it has no line breaks. */
  singleLine?: boolean;
  /** If this is false, the site's filters aren't applied. The right one of several languages is still chosen. */
  filter?: boolean;
  /** The server has not run the site's filters on the text. */
  wsNotFiltered?: boolean;
  courseId?: number | string | null;
}

/** The part of a server's filter that has to be done on the device. It has the name of that filter. */
export interface CoreFilterHandler extends CoreDelegateHandler {
  /** Whether the filter has something to do in a text. This is called for every text, so it has to be fast. */
  appliesTo(text: string, options: CoreFilterOptions): boolean;
  /** The filter is always applied, because without it the text would appear several times. */
  isAlwaysOn?: boolean;
  filter?(text: string, options: CoreFilterOptions): string | Promise<string>;
  /** Changes a text that is shown on the screen. */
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
