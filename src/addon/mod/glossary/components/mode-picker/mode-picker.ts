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
        <input type="radio" name="mode" [checked]="mode.key === selectedMode" (click)="modePicked($event, mode.key)" />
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

  private readonly popover = inject(CoreModalRef);

  modePicked(event: Event, key: AddonModGlossaryMode): void {
    // The arrow keys only move the choice: it is taken with a tap, the space bar or the enter key.
    if ((event as PointerEvent).detail || key === this.selectedMode || !(event as PointerEvent).clientX) {
      void this.popover.dismiss(key);
    }
  }
}
