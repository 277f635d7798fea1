/*
 * Turns a completion record into an image, a colour class and a text, drawn as a checkbox button
 * when the user marks the activity by hand and as a plain image otherwise. New inputs, change
 * events and taps all end in show(), which derives these three from the record. The record belongs
 * to the parent and is changed in place, so whoever else holds it sees the new values too. A tap
 * flips the state first and asks the course provider afterwards, then merges the answer or puts
 * the old values back.
 */
import { Component, EventEmitter, Input, type OnChanges, type OnDestroy, Output, inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCourseProvider } from '../../providers/course';
import type { CoreCourseCompletionRecord } from '../../server';

/**
 * A name from imageName() completes this path: 'manual-y' gives completion-manual-y.svg. The same
 * name also selects the translation, so a new name needs both an image and a text.
 */
const IMAGES = 'assets/img/completion/completion-';

/** Shows whether the user has completed an activity, and lets the user tick off what is marked by hand. */
@Component({
  selector: 'core-course-module-completion',
  template: `@if (completion && completionImage) {
    @if (isManual) {
      <button
        type="button"
        role="checkbox"
        class="core-icon-button"
        [attr.aria-checked]="isComplete"
        [attr.aria-label]="completionDescription"
        [title]="completionDescription"
        (click)="completionClicked($event)"
      >
        <span
          class="core-course-completion-image"
          [class]="tone"
          [style.mask-image]="'url(' + completionImage + ')'"
        ></span>
      </button>
    } @else {
      <span
        class="core-course-completion-state"
        role="img"
        [attr.aria-label]="completionDescription"
        [title]="completionDescription"
      >
        <span
          class="core-course-completion-image"
          [class]="tone"
          [style.mask-image]="'url(' + completionImage + ')'"
        ></span>
      </span>
    }
  }`,
  styleUrl: 'module-completion.scss',
})
export class CoreCourseModuleCompletionComponent implements OnChanges, OnDestroy {
  @Input() completion?: CoreCourseCompletionRecord;
  @Input() moduleId?: number;
  /** Site text. */
  @Input() moduleName?: string;
  @Input() courseId?: number;

  /** Carries the completion after the user has changed it. */
  @Output() readonly completionChanged = new EventEmitter<CoreCourseCompletionRecord>();

  completionImage?: string;
  completionDescription = '';
  protected tone = '';

  private readonly course = inject(CoreCourseProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly observer = inject(CoreEventsProvider).on(
    CoreCourseProvider.COMPLETION_CHANGED,
    ({ moduleId, completion }) => {
      // The inputs are read when the event arrives, as they aren't set yet when this handler is
      // registered.
      if (moduleId === this.moduleId && this.completion) {
        this.showChange(this.completion, completion);
      }
    },
    inject(CoreSitesProvider).getCurrentSiteId(),
  );
  private lastTap = 0;

  get isManual(): boolean {
    return this.completion?.tracking === CoreCourseProvider.COMPLETION_TRACKING_MANUAL;
  }

  get isComplete(): boolean {
    // Every state except incomplete counts, a failed one included.
    return !!this.completion && this.completion.state !== CoreCourseProvider.COMPLETION_INCOMPLETE;
  }

  ngOnChanges(): void {
    // Angular calls this only when an input gets a new value. Changes made inside the record don't
    // trigger it, which is why the other methods call show() themselves.
    this.show();
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  /** The last tap counts, however slow the site is. */
  async completionClicked(event: Event): Promise<void> {
    event.preventDefault();
    // Keeps the tap from also setting off click handlers of the elements around the button.
    event.stopPropagation();
    const { completion } = this;
    if (!completion || !this.isManual) {
      return;
    }

    // The tick shows at once; it is taken back when the site refuses it.
    const before = { ...completion };
    const tap = ++this.lastTap;
    // isComplete reads the record, so from here on it gives the new state, which is what the
    // request below sends.
    completion.state = this.isComplete
      ? CoreCourseProvider.COMPLETION_INCOMPLETE
      : CoreCourseProvider.COMPLETION_COMPLETE;
    this.show();
    try {
      const changed = await this.course.markCompletedManually(this.moduleId!, this.isComplete, this.courseId ?? 0);
      // With two quick taps, the answer to tap 1 finds lastTap at 2 and is dropped. An empty
      // answer leaves the tick as it is and emits nothing.
      if (changed && tap === this.lastTap) {
        this.showChange(completion, changed);
        this.completionChanged.emit(completion);
      }
    } catch (error) {
      // A late failure of an earlier tap must not undo a newer one, though its message still
      // appears.
      if (tap === this.lastTap) {
        Object.assign(completion, before);
        this.show();
      }
      this.domUtils.showErrorModalDefault(error, 'core.course.errorchangecompletion', true);
    }
  }

  /** The record is the one of the list, whose row shows it too. */
  private showChange(completion: CoreCourseCompletionRecord, changed: CoreCourseCompletionRecord): void {
    // The defaults come first, so an old override or offline mark goes away unless the change
    // brings its own value.
    Object.assign(completion, { offline: false, overrideby: null }, changed);
    this.show();
  }

  /** Works out the image and what it says. */
  private show(): void {
    const { completion } = this;
    const name = completion && imageName(completion);
    this.completionImage = name && `${IMAGES}${name}.svg`;
    if (!completion || !name) {
      return;
    }

    const isOverridden = name.endsWith('-override');
    // The failed state is tested first because isComplete is true for it as well.
    this.tone = name.endsWith('fail') ? 'core-bad' : this.isComplete ? 'core-good' : '';
    // For 'manual-y-override' the first text uses the key ending in 'manual-y', and the second
    // says who set it, by name if known. Without an override the second entry is false and is
    // filtered out.
    this.completionDescription = [
      this.translate.instant(`core.course.completion-${name.replace('-override', '')}`, {
        name: this.filters.plain(this.moduleName),
      }),
      isOverridden && completion.overridebyname
        ? this.translate.instant('core.course.completionsetby', { name: completion.overridebyname })
        : isOverridden && this.translate.instant('core.course.completionsetbyother'),
    ]
      .filter(Boolean)
      .join(' ');
  }
}

/** Nothing when the completion is not tracked. */
function imageName({ tracking, state, overrideby }: CoreCourseCompletionRecord): string | undefined {
  if (tracking === CoreCourseProvider.COMPLETION_TRACKING_NONE) {
    return undefined;
  }
  const isAutomatic = tracking === CoreCourseProvider.COMPLETION_TRACKING_AUTOMATIC;
  // Passed and failed return before the override is looked at, so these two never get the suffix
  // or the text about who set them.
  if (isAutomatic && state === CoreCourseProvider.COMPLETION_COMPLETE_PASS) {
    return 'auto-pass';
  }
  if (isAutomatic && state === CoreCourseProvider.COMPLETION_COMPLETE_FAIL) {
    return 'auto-fail';
  }

  // Automatic tracking, a complete state and an overrideby of 7 give 'auto-y-override'; a null or
  // 0 there adds no suffix.
  return `${isAutomatic ? 'auto' : 'manual'}-${state === CoreCourseProvider.COMPLETION_INCOMPLETE ? 'n' : 'y'}${overrideby ? '-override' : ''}`;
}
