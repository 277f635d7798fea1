import { Injectable, inject } from '@angular/core';

import { CoreConfigConstants } from '@configconstants';
import { CoreConstants } from '@core/constants';
import { paintStatusBar } from '@platform/status-bar';

import { CoreConfigProvider } from './config';

export type CoreColorScheme = 'auto' | 'light' | 'dark';

/** The host page gives itself these colours while the application loads. */
const LAST_SCHEME = 'color-scheme';

/** Applies the user's colour scheme and text size to every screen. */
@Injectable({ providedIn: 'root' })
export class CoreAppearanceProvider {
  private readonly config = inject(CoreConfigProvider);
  private readonly systemIsDark = matchMedia('(prefers-color-scheme: dark)');
  private scheme: CoreColorScheme = (CoreConfigConstants.forceColorScheme as CoreColorScheme) || readLastScheme();

  /** The settings stand in the database; until they are read, the last colours hold. */
  start(): void {
    this.systemIsDark.addEventListener('change', () => this.apply());
    this.apply();

    if (!CoreConfigConstants.forceColorScheme) {
      this.config
        .get<CoreColorScheme>(CoreConstants.SETTINGS_COLOR_SCHEME, 'auto')
        .then((scheme) => this.setColorScheme(scheme))
        .catch(() => undefined);
    }
    this.config
      .get(CoreConstants.SETTINGS_FONT_SIZE, CoreConfigConstants.font_sizes[0])
      .then((size) => this.setFontSize(Number(size)))
      .catch(() => undefined);
  }

  setColorScheme(scheme: CoreColorScheme): void {
    this.scheme = scheme;
    this.apply();
  }

  /** @param size In percent of the normal size. */
  setFontSize(size: number): void {
    document.documentElement.style.setProperty('--core-font-scale', String((size || 100) / 100));
  }

  private apply(): void {
    const dark = this.scheme === 'dark' || (this.scheme === 'auto' && this.systemIsDark.matches);
    document.documentElement.classList.toggle('dark', dark);
    paintStatusBar();
    try {
      localStorage.setItem(LAST_SCHEME, this.scheme);
    } catch {
      // The next start begins with the colours of the system.
    }
  }
}

function readLastScheme(): CoreColorScheme {
  try {
    return (localStorage.getItem(LAST_SCHEME) as CoreColorScheme) ?? 'auto';
  } catch {
    return 'auto';
  }
}
