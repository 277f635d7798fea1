import { KeyValuePipe } from '@angular/common';
import { Component, type DoCheck, ElementRef, Input, inject } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAnnouncer } from '@providers/nav/announcer';

import { CoreIconComponent } from '../icon/icon';
import type { CoreForm } from './core-form';
import { controlOf, findField, labelOf } from './field';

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
          @if (form.isLocked) {
            <span>{{ 'core.form.locked' | translate }}</span>&ngsp;
          }
          @if (form.isWaiting && !form.isRecovered) {
            <button type="button" class="core-text-button" (click)="form.remove()">
              {{ 'core.discard' | translate }}
            </button>
          }
        </span>
      </p>
    }
    @if (form.isLocked && (hasTheirs || !form.problem?.message)) {
      <p class="core-warning-card">
        <core-icon name="lock-closed" />
        <span>{{ 'core.form.locked' | translate }}</span>
      </p>
    }
    @for (text of unplaced; track $index) {
      <p class="core-warning-card" dir="auto"><core-icon name="alert-circle" />{{ text }}</p>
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
export class CoreFormStateComponent implements DoCheck {
  @Input({ required: true }) form!: CoreForm<any>;
  /** The screen says itself that it wasn't sent yet. */
  @Input({ transform: flag }) ownWaiting: Flag = false;

  /** What is wrong with fields that aren't on the screen. */
  protected unplaced: string[] = [];

  private readonly announcer = inject(CoreAnnouncer);
  private told?: number;
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngDoCheck(): void {
    const { problem, refusals } = this.form;
    const fields = Object.entries(problem?.fields ?? {});
    this.unplaced = fields.filter(([path, text]) => text && !findField(this.place, path)).map(([, text]) => text);
    if (refusals !== (this.told ??= refusals)) {
      this.told = refusals;
      // The button may stand far below.
      void this.announcer.goTo(() => this.findReason());
    }
  }

  protected get hasTheirs(): boolean {
    return !!Object.keys(this.form.problem?.theirs ?? {}).length;
  }

  /** Several fields may have been changed. Where the form isn't around this, the fields stand beside it. */
  protected nameOf(path: string): string {
    const field = findField(this.place, path);

    return field ? labelOf(field) : '';
  }

  private get place(): HTMLElement {
    return this.element.closest('form') ?? this.element.parentElement!;
  }

  /** At the first field with which something is wrong, else here. */
  private findReason(): HTMLElement | null {
    const field = this.place.querySelector('.core-field-problem')?.previousElementSibling;

    return field ? controlOf(field as HTMLElement) : this.element.querySelector('.core-warning-card');
  }
}
