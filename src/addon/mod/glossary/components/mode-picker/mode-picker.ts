/*
 * Shows a radio button for each mode it is handed and closes its popover with the key of the
 * chosen one. The opener passes the modes and the current key as page parameters, and the answer
 * goes back through dismiss. The keydown of an arrow comes before the click it causes, so a flag
 * set there lets the click be ignored.
 */
import { Component, inject } from '@angular/core';

import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModGlossaryMode } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModGlossaryModePickerPopoverComponent: {
      selectedMode: AddonModGlossaryMode;
      modes: AddonModGlossaryBrowseMode[];
    };
  }
}

export interface AddonModGlossaryBrowseMode {
  key: AddonModGlossaryMode;
  langkey: string;
}

/** Lets the user choose an order, or the search. Gives back its key. */
@Component({
  selector: 'addon-mod-glossary-mode-picker-popover',
  imports: [CorePipesModule],
  template: `<fieldset class="core-choices">
    <legend class="core-sr-only">{{ 'addon.mod_glossary.browsemode' | translate }}</legend>
    @for (mode of modes; track mode.key) {
      <label class="core-choice">
        <input
          type="radio"
          name="mode"
          [checked]="mode.key === selectedMode"
          (keydown)="keyPressed($event, mode.key)"
          (keyup)="isMoving = false"
          (click)="modePicked(mode.key)"
        />
        {{ mode.langkey | translate }}
      </label>
    }
  </fieldset>`,
  styles: `
    :host {
      display: block;
      padding: var(--space-2) var(--space-4);
    }
  `,
})
export class AddonModGlossaryModePickerPopoverComponent {
  private readonly params = inject(CoreNavParams<'AddonModGlossaryModePickerPopoverComponent'>).data;
  readonly modes = this.params.modes;
  readonly selectedMode = this.params.selectedMode;
  /**
   * Set by an arrow's keydown and cleared by keyup. While it is true, modePicked leaves the
   * popover open.
   */
  protected isMoving = false;

  private readonly popover = inject(CoreModalRef);

  modePicked(key: AddonModGlossaryMode): void {
    // The arrow keys only move the choice, and browsers call that a click too.
    if (!this.isMoving) {
      void this.popover.dismiss(key);
    }
  }

  protected keyPressed({ key }: KeyboardEvent, mode: AddonModGlossaryMode): void {
    // Any other key clears the flag before modePicked reads it, so Enter works even if an arrow is
    // still held down.
    this.isMoving = key.startsWith('Arrow');
    // Enter does not click a radio button by itself, so the mode in focus is picked here.
    if (key === 'Enter' || key === ' ') {
      this.modePicked(mode);
    }
  }
}
