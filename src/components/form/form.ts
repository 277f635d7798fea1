import { KeyValuePipe } from '@angular/common';
import { Component, type DoCheck, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { CORE_FORM_KEEPS } from '@directives/form-draft';
import { CoreTranslatePipe } from '@pipes/translate';
import { toPlainText } from '@providers/utils/html';

import { CoreIconComponent } from '../icon/icon';
import type { CoreForm } from './core-form';

/** Shows a `CoreForm`: its state above the fields, what is wrong at each of them, and the button that saves it. */
@Component({
  selector: 'form[coreForm]',
  imports: [CoreIconComponent, CoreTranslatePipe, KeyValuePipe],
  providers: [{ provide: CORE_FORM_KEEPS, useValue: true }],
  host: { '(submit)': 'submit($event)', '[inert]': 'coreForm.isSaving' },
  template: `<div role="status">
      @if (coreForm.isRecovered) {
        <p class="core-warning-card">
          <core-icon name="create" />
          <span>
            {{ 'core.form.unsaved' | translate }}
            <button type="button" class="core-text-button" (click)="coreForm.discard()">
              {{ 'core.discard' | translate }}
            </button>
          </span>
        </p>
      }
      @if (!coreForm.problem?.theirs && coreForm.problem?.message; as message) {
        <p class="core-warning-card">
          <core-icon name="alert-circle" />
          <span>
            <span dir="auto">{{ message }}</span>
            @if (coreForm.isWaiting && !coreForm.isRecovered) {
              <button type="button" class="core-text-button" (click)="coreForm.remove()">
                {{ 'core.discard' | translate }}
              </button>
            }
          </span>
        </p>
      }
      @for (theirs of coreForm.problem?.theirs | keyvalue; track theirs.key) {
        <div class="core-warning-card">
          <core-icon name="people" />
          <div>
            {{ 'core.form.theirs' | translate }}
            <blockquote dir="auto">{{ plain(theirs.value) }}</blockquote>
            <button type="button" class="core-text-button" (click)="coreForm.take(theirs.key)">
              {{ 'core.form.take' | translate }}
            </button>
            <button type="button" class="core-text-button" (click)="coreForm.settle(theirs.key)">
              {{ 'core.form.keepmine' | translate }}
            </button>
          </div>
        </div>
      }
    </div>
    <ng-content />
    @if (saveText) {
      <button type="submit" class="core-button" [disabled]="coreForm.isSaving">
        {{ coreForm.isSaving ? ('core.sending' | translate) : saveText }}
      </button>
    }`,
})
export class CoreFormComponent implements DoCheck, OnInit {
  @Input({ required: true }) coreForm!: CoreForm<any>;
  /** Ready text of the button. */
  @Input() saveText?: string;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private marked?: Record<string, string>;

  ngOnInit(): void {
    void this.coreForm.open();
  }

  ngDoCheck(): void {
    this.coreForm.follow();
    const fields = this.coreForm.problem?.fields;
    if (fields !== this.marked) {
      this.marked = fields;
      this.mark(fields ?? {});
    }
  }

  protected submit(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    void this.coreForm.save();
  }

  protected plain(value: unknown): string {
    return toPlainText(String(value ?? ''));
  }

  private mark(fields: Record<string, string>): void {
    this.element.querySelectorAll('.core-field-problem').forEach((old) => old.remove());
    this.element.querySelectorAll('[aria-invalid]').forEach((field) => field.removeAttribute('aria-invalid'));
    for (const [name, text] of Object.entries(fields).reverse()) {
      const field = this.element.querySelector<HTMLElement>(`[name="${name}"], [formControlName="${name}"]`);
      if (field && text) {
        const problem = document.createElement('p');
        problem.className = 'core-field-problem core-refused';
        problem.id = `core-field-${crypto.randomUUID()}`;
        problem.textContent = text;
        field.after(problem);
        field.setAttribute('aria-invalid', 'true');
        field.setAttribute('aria-describedby', problem.id);
        field.focus();
      }
    }
  }
}
