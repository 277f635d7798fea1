import { Injectable, inject } from '@angular/core';

import { CoreAppProvider } from '@providers/app';
import { CoreLangProvider } from '@providers/lang';
import { CoreSitesProvider } from '@providers/sites';

/** An entry that the site adds to the more page. */
export interface CoreMainMenuCustomItem {
  /** "app", "inappbrowser", "embedded" or anything else for the system's browser. */
  type: string;
  url: string;
  label: string;
  icon: string;
}

/** Room for one button, in px. */
const BUTTON_WIDTH = 72;
const BUTTON_HEIGHT = 60;
const MOST_BUTTONS_BELOW = 5;

@Injectable({ providedIn: 'root' })
export class CoreMainMenuProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly lang = inject(CoreLangProvider);
  private readonly sites = inject(CoreSitesProvider);

  /** How many entries get a tab in the current window; the more tab stands beside them. */
  getNumItems(): number {
    const buttons = this.app.isWide()
      ? Math.floor(window.innerHeight / BUTTON_HEIGHT)
      : Math.min(Math.floor(window.innerWidth / BUTTON_WIDTH), MOST_BUTTONS_BELOW);

    return Math.max(buttons - 1, 1);
  }

  /** An item with a language shows only in it. */
  async getCustomMenuItems(site = this.sites.getCurrentSite()): Promise<CoreMainMenuCustomItem[]> {
    const text = site?.getStoredConfig('tool_mobile_custommenuitems');
    const language = await this.lang.getCurrentLanguage();

    return String(text || '')
      .split('\n')
      .map((line) => line.split('|').map((part) => part.trim()))
      .filter(([label, url, type, lang]) => label && /^https?:\/\//i.test(url) && type && (!lang || lang === language))
      .map(([label, url, type, , icon]) => ({
        label,
        url,
        type,
        icon: icon || (type === 'embedded' ? 'qr-scanner' : 'link'),
      }));
  }
}
