import { KeyValuePipe } from '@angular/common';
import { Component, ElementRef, Input, inject } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';
import type { CoreForm } from './core-form';
import { findField, labelOf } from './field';

/** Says how a `CoreForm` stands: begun another time, refused, or changed by somebody else, with the ways on. */
@Component({
  selector: 'core-form-state',
  imports: [CoreIconComponent, CoreTranslatePipe, KeyValuePipe],
  host: { role: 'status' },
  template: `@if (form.isRecovered) {
      <p class="core-warning-card">
        <core-icon name="create" />
        <span>
          {{ 'core.form.unsaved' | translate }}
          <button type="button" class="core-text-button" (click)="form.discard()">
            {{ 'core.discard' | translate }}
          </button>
        </span>
      </p>
    }
    @if (!hasTheirs && form.problem?.message; as message) {
      <p class="core-warning-card">
        <core-icon name="alert-circle" />
        <span>
          <span dir="auto">{{ message }}</span>&ngsp;
          @if (form.isWaiting && !form.isRecovered) {
            <button type="button" class="core-text-button" (click)="form.remove()">
              {{ 'core.discard' | translate }}
            </button>
          }
        </span>
      </p>
    }
    @if (form.isWaiting && !form.isRecovered && !form.problem && !ownWaiting) {
      <p class="core-waits"><core-icon name="time" />{{ 'core.notsent' | translate }}</p>
    }
    @for (theirs of form.problem?.theirs | keyvalue; track theirs.key) {
      <div class="core-warning-card">
        <core-icon name="people" />
        <div>
          {{ 'core.form.theirs' | translate }}
          <blockquote dir="auto">
            @if (nameOf(theirs.key); as name) {
              <strong>{{ name }}</strong>
              <br />
            }
            {{ form.describeTheirs(theirs.key) }}
          </blockquote>
          <button type="button" class="core-text-button" (click)="form.takeTheirs(theirs.key)">
            {{ 'core.form.take' | translate }}
          </button>
          <button type="button" class="core-text-button" (click)="form.keepMine(theirs.key)">
            {{ 'core.form.keepmine' | translate }}
          </button>
        </div>
      </div>
    }`,
})
export class CoreFormStateComponent {
  @Input({ required: true }) form!: CoreForm<any>;
  /** The screen says itself that it wasn't sent yet. */
  @Input({ transform: flag }) ownWaiting: Flag = false;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected get hasTheirs(): boolean {
    return !!Object.keys(this.form.problem?.theirs ?? {}).length;
  }

  /** Several fields may have been changed. Where the form isn't around this, the fields stand beside it. */
  protected nameOf(path: string): string {
    const field = findField(this.element.closest('form') ?? this.element.parentElement!, path);

    return field ? labelOf(field) : '';
  }
}
