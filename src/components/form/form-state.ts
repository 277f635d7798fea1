import { KeyValuePipe } from '@angular/common';
import { Component, type DoCheck, ElementRef, Input, inject } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAnnouncer } from '@providers/nav/announcer';

import { CoreIconComponent } from '../icon/icon';
import type { CoreForm } from './core-form';
import { controlOf, findField, labelOf } from './field';

/**
 * Says that a `CoreForm` shows an old draft, was refused, or was changed by somebody else, and offers what the user can
 * do.
 */
@Component({
  selector: 'core-form-state',
  imports: [CoreIconComponent, CoreTranslatePipe, KeyValuePipe],
  host: { role: 'status', '(keydown.space)': 'keepInSight($event)' },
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
        <span>
          @if (form.isLate) {
            {{ 'core.form.late' | translate }}
          }
          {{ 'core.form.locked' | translate }}
        </span>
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
        <core-icon name="alert-circle" />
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
  /** The screen itself says that the work was not sent yet. */
  @Input({ transform: flag }) ownWaiting: Flag = false;

  /** Messages for fields that aren't on the screen. */
  protected unplaced: string[] = [];

  private readonly announcer = inject(CoreAnnouncer);
  private told?: number;
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngDoCheck(): void {
    const { refusals } = this.form;
    this.unplaced = this.wrongFields.filter(([path]) => !findField(this.place, path)).map(([, text]) => text);
    if (refusals !== (this.told ??= refusals)) {
      this.told = refusals;
      void this.showReason();
    }
  }

  /** A form may be locked in the middle of a sentence, whose next space would scroll the reason away. */
  protected keepInSight(event: Event): void {
    if (this.form.isLocked && (event.target as Element).matches('.core-warning-card')) {
      event.preventDefault();
    }
  }

  protected get hasTheirs(): boolean {
    return !!Object.keys(this.form.problem?.theirs ?? {}).length;
  }

  /**
   * Gives the label of a field that somebody else has changed too. Where no form is around this component, the fields
   * are its neighbours.
   */
  protected nameOf(path: string): string {
    const field = findField(this.place, path);

    return field ? labelOf(field) : '';
  }

  private get wrongFields(): [path: string, text: string][] {
    return Object.entries(this.form.problem?.fields ?? {}).filter(([, text]) => text);
  }

  private get place(): HTMLElement {
    return this.element.closest('form') ?? this.element.parentElement!;
  }

  private async showReason(): Promise<void> {
    // The save button may be far below the message. In the middle the field's name is in sight, too. What others have
    // written may be longer than the screen, and only its beginning says that this is a question.
    await this.announcer.moveFocusTo(() => this.findReason(), this.wrongFields.length ? 'center' : 'start');
    if (this.findReason()?.matches(':focus')) {
      // Below many choices the message would still be out of sight.
      this.place.querySelector('.core-field-problem')?.scrollIntoView({ block: 'nearest' });
    }
  }

  /** The first field with a message, or the message for the whole form. */
  private findReason(): HTMLElement | null {
    const marked = this.place.querySelector('.core-field-problem')?.previousElementSibling as HTMLElement | undefined;
    // A field that has come just now gets its message a little later.
    const field = marked ?? this.wrongFields.map(([path]) => findField(this.place, path)).find((found) => found);

    // Above what others have written may stand that an old draft is shown.
    return field
      ? controlOf(field)
      : this.element.querySelector<HTMLElement>(this.hasTheirs ? 'div.core-warning-card' : '.core-warning-card');
  }
}
