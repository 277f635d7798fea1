import { type AfterViewChecked, Directive, ElementRef, Input, inject } from '@angular/core';

/** Fields whose text can be selected though nobody can change it. */
const WITH_TEXT =
  'textarea, input:not([type]), input:is([type=text], [type=number], [type=email], [type=url], [type=tel], [type=date], [type=time], [type=datetime-local])';
const WITHOUT_TEXT = 'select, input, ion-select, ion-toggle, ion-checkbox, ion-radio-group';

type Field = HTMLElement & { readOnly?: boolean; disabled?: boolean };

/**
 * Keeps the fields inside from being changed, while their texts can be read, selected and copied. The application's own
 * fields, such as the text editor, know of it by `CORE_FORM_AROUND`.
 */
@Directive({ selector: '[coreLocked]' })
export class CoreLockedDirective implements AfterViewChecked {
  @Input('coreLocked') isLocked = false;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly locked = new Map<Field, 'readOnly' | 'disabled'>();

  /** Fields may come later. */
  ngAfterViewChecked(): void {
    if (this.isLocked) {
      this.element.querySelectorAll<Field>(WITH_TEXT).forEach((field) => this.lock(field, 'readOnly'));
      this.element.querySelectorAll<Field>(WITHOUT_TEXT).forEach((field) => this.lock(field, 'disabled'));
    } else if (this.locked.size) {
      this.locked.forEach((property, field) => (field[property] = false));
      this.locked.clear();
    }
  }

  private lock(field: Field, property: 'readOnly' | 'disabled'): void {
    if (!this.locked.has(field) && !field.readOnly && !field.disabled) {
      field[property] = true;
      this.locked.set(field, property);
    }
  }
}
