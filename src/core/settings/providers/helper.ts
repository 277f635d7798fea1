import { Injectable, inject } from '@angular/core';

import { CoreAppearanceProvider, type CoreColorScheme } from '@providers/appearance';

/** Applies settings to every screen at once. Whoever calls it stores them. */
@Injectable({ providedIn: 'root' })
export class CoreSettingsHelper {
  private readonly appearance = inject(CoreAppearanceProvider);

  /** @param fontSize In percent of the normal size. */
  setFontSize(fontSize: string): void {
    this.appearance.setFontSize(Number(fontSize));
  }

  setColorScheme(scheme: CoreColorScheme): void {
    this.appearance.setColorScheme(scheme);
  }
}
