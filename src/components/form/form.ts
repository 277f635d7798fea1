import { Component, type DoCheck, ElementRef, Input, type OnInit, forwardRef, inject } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CORE_FORM_AROUND, type CoreFormAround } from '@directives/form-draft';
import { CoreTranslatePipe } from '@pipes/translate';

import type { CoreForm } from './core-form';
import { controlOf, findField } from './field';
import { CoreFormStateComponent } from './form-state';
import { CoreLockedDirective } from './locked';

/** Draws a `CoreForm`: its state above the fields, a message at each field that has a problem, and the save button. */
@Component({
  selector: 'form[coreForm]',
  imports: [CoreFormStateComponent, CoreTranslatePipe],
  providers: [{ provide: CORE_FORM_AROUND, useExisting: forwardRef(() => CoreFormComponent) }],
  hostDirectives: [CoreLockedDirective],
  host: {
    '(submit)': 'submit($event)',
    '[inert]': 'coreForm.isSaving',
    '[style.visibility]': "coreForm.isBeginning ? 'hidden' : null",
  },
  template: `@if (!ownState || coreForm.isUnreadable) {
      <core-form-state [form]="coreForm" />
    }
    @if (!coreForm.isUnreadable) {
      <ng-content />
    }
    @if (saveText && !coreForm.isUnreadable && !coreForm.isLocked) {
      <button type="submit" class="core-button" [disabled]="coreForm.isSaving">
        {{ coreForm.isSaving ? ('core.sending' | translate) : saveText }}
      </button>
    }`,
})
export class CoreFormComponent implements CoreFormAround, DoCheck, OnInit {
  @Input({ required: true }) coreForm!: CoreForm<any>;
  /** Ready text of the button. */
  @Input() saveText?: string;
  /** The screen itself shows the state of the form, or has a `core-form-state` elsewhere. */
  @Input({ transform: flag }) ownState: Flag = false;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  readonly takesFilesOffline = true;
  private readonly fields = inject(CoreLockedDirective);
  private marked?: Record<string, string>;
  private marks: { path: string; control: HTMLElement; text: HTMLElement }[] = [];
  /** Problems of fields that aren't drawn yet, as in a template that comes later. */
  private unmarked: [path: string, text: string][] = [];

  get isLocked(): boolean {
    return this.coreForm.isLocked;
  }

  originOf: CoreFormAround['originOf'] = (file) => this.coreForm.originOf(file);

  ngOnInit(): void {
    void this.coreForm.beginWithOptions();
  }

  ngDoCheck(): void {
    this.coreForm.noticeChanges();
    this.fields.isLocked = this.isLocked;
    const fields = this.coreForm.problem?.fields;
    if (fields !== this.marked) {
      this.marked = fields;
      this.unmark(this.marks);
      this.unmarked = Object.entries(fields ?? {}).filter(([, text]) => text);
    } else if (this.marks.length) {
      // The user has changed what was wrong.
      this.unmark(this.marks.filter(({ path }) => !fields?.[path]));
    }
    // A template that was drawn anew has lost what stood at its fields.
    const lost = this.marks.filter(({ text }) => !this.element.contains(text));
    if (lost.length) {
      this.unmark(lost);
      this.unmarked.push(...lost.map(({ path, text }): [string, string] => [path, text.textContent]));
    }
    if (this.unmarked.length) {
      this.unmarked = this.unmarked.filter((problem) => !this.mark(...problem));
    }
  }

  protected submit(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    void this.coreForm.save();
  }

  private mark(path: string, text: string): boolean {
    const field = findField(this.element, path);
    if (field) {
      const problem = document.createElement('p');
      problem.className = 'core-field-problem core-refused';
      problem.id = `core-field-${crypto.randomUUID()}`;
      problem.textContent = text;
      // Inside the label it would become part of the field's name, and in a date field it would lie over the date.
      (field.closest('label') ?? field.closest('core-date-field') ?? field).after(problem);
      const control = controlOf(field);
      // From the inside of an element nothing can refer to what stands around it.
      const isInside = control.getRootNode() !== field.getRootNode();
      control.setAttribute('aria-invalid', 'true');
      control.setAttribute(isInside ? 'aria-description' : 'aria-describedby', isInside ? text : problem.id);
      this.marks.push({ path, control, text: problem });
    }

    return !!field;
  }

  private unmark(old: CoreFormComponent['marks']): void {
    old.forEach(({ control, text }) => {
      text.remove();
      ['aria-invalid', 'aria-describedby', 'aria-description'].forEach((name) => control.removeAttribute(name));
    });
    this.marks = this.marks.filter((mark) => !old.includes(mark));
  }
}
