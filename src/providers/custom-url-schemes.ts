import { Injectable, inject } from '@angular/core';
import { filter, firstValueFrom, startWith } from 'rxjs';

import { CoreConfigConstants } from '@configconstants';

import { CoreInitDelegate } from './init';
import { CoreNavigatorProvider } from './nav/navigator';
import { CoreDomUtilsProvider } from './utils/dom';

export type CoreCustomURLHandler = (params: URLSearchParams) => Promise<void>;

/**
 * Receives the addresses that open the application: "calvenor://open?url=…". Each feature registers the word behind the
 * scheme that it acts on.
 */
@Injectable({ providedIn: 'root' })
export class CoreCustomURLSchemesProvider {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly init = inject(CoreInitDelegate);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly handlers = new Map<string, CoreCustomURLHandler>();

  register(action: string, handler: CoreCustomURLHandler): void {
    this.handlers.set(action, handler);
  }

  async handleLaunchUrl(url: string): Promise<void> {
    const [, action, params] =
      new RegExp(`^${CoreConfigConstants.customurlscheme}://([\\w-]+)/?[?#](.*)$`, 'i').exec(url) ?? [];
    const handler = this.handlers.get(action?.toLowerCase());
    await this.applicationIsOpen();

    try {
      if (handler) {
        await handler(new URLSearchParams(params));
      } else if (/^https?:/i.test(url)) {
        // The system hands over addresses of sites that name the application as their own.
        await this.handlers.get('open')?.(new URLSearchParams({ url }));
      } else {
        this.domUtils.showErrorModal('core.unknownlaunchurl', true);
      }
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.unknownlaunchurl', true);
    }
  }

  /**
   * The start page decides where the application opens; what opens before that would be replaced. Over a bad connection
   * not even the start page is there for a while.
   */
  async applicationIsOpen(): Promise<void> {
    await this.init.ready();
    await firstValueFrom(
      this.navigator.changes.pipe(
        startWith(undefined),
        filter(() => ![undefined, 'CoreLoginInitPage'].includes(this.navigator.getRootPage()?.name)),
      ),
    );
  }
}
