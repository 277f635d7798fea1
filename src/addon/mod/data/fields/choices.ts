/*
 * Offers the choices of a field, either one or several at a time, and keeps what is already chosen
 * among them. The options are the lines of the field's setting merged with the form's current
 * value, which is one string for a single choice and an array of strings for several. Both option
 * getters read that value, so they need a form to be set.
 */
import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFilterProvider } from '@providers/filter/filter';

import { AddonModDataFieldBaseComponent } from './field-base';
import { linesOf } from './handlers';

const imports = [
  CoreComponentsModule,
  CoreDirectivesModule,
  CorePipesModule,
  FormsModule,
  IonSelect,
  IonSelectOption,
] as const;

/** One of several choices, in plain text. */
@Component({
  selector: 'addon-mod-data-field-menu',
  imports: [...imports],
  templateUrl: 'menu.html',
  styleUrl: 'choices.scss',
})
export class AddonModDataFieldMenuComponent extends AddonModDataFieldBaseComponent {
  /** With the one that was chosen, though it may not be offered any more. */
  get options(): string[] {
    // With "Red" and "Green" offered and "Blue" chosen this gives all three; an unset value adds
    // nothing, as empty lines are dropped.
    return [...new Set([...linesOf(this.field.options), ...linesOf(String(this.values[this.control] ?? ''))])];
  }
}

/**
 * Decorator settings aren't inherited, so they are repeated here; the options are.
 */
@Component({
  selector: 'addon-mod-data-field-radiobutton',
  imports: [...imports],
  templateUrl: 'menu.html',
  styleUrl: 'choices.scss',
})
export class AddonModDataFieldRadiobuttonComponent extends AddonModDataFieldMenuComponent {}

/** Any number of choices, which are markup. */
@Component({
  selector: 'addon-mod-data-field-checkbox',
  imports: [...imports],
  templateUrl: 'checkbox.html',
  styleUrl: 'choices.scss',
})
export class AddonModDataFieldCheckboxComponent extends AddonModDataFieldBaseComponent {
  private readonly filters = inject(CoreFilterProvider);
  private known = '';
  private list: { key: string; value: string }[] = [];

  /** The same, with what each is called. */
  get options(): { key: string; value: string }[] {
    const chosen = (this.values[this.control] as string[] | undefined) ?? [];
    const all = [...new Set([...linesOf(this.field.options), ...chosen])];
    // The getter may run at every change detection, so the list and its plain names are only built
    // again when the lines differ. Otherwise the same array is returned. No lines at all match the
    // initial empty key and list.
    if (all.join('\n') !== this.known) {
      this.known = all.join('\n');
      this.list = all.map((value) => ({ key: this.filters.plain(value), value }));
    }

    return this.list;
  }

  /**
   * Comes from the stored content, not from the form: the lines "A" and "B" become "A<br>B",
   * joined as markup.
   */
  protected get text(): string {
    return linesOf(this.value?.content).join('<br>');
  }
}

@Component({
  selector: 'addon-mod-data-field-multimenu',
  imports: [...imports],
  templateUrl: 'checkbox.html',
  styleUrl: 'choices.scss',
})
export class AddonModDataFieldMultimenuComponent extends AddonModDataFieldCheckboxComponent {}
