import {
  ChangeDetectorRef,
  Component,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  Output,
  inject,
} from '@angular/core';

import type { CoreCourseModuleStatusChange } from '../../providers/module-prefetch-delegate';
import type { CoreCourseCompletionRecord, CoreCourseModuleRecord, CoreCourseSectionRecord } from '../../server';
import { CoreCourseModuleComponent } from '../module/module';

/** What a row occupies as long as nobody has seen it, in px. */
const ROW_HEIGHT = 73;

/**
 * A few rows of a long list. They are made when the reader comes near them, and cost nothing while they are far away.
 */
@Component({
  selector: 'core-course-module-chunk',
  imports: [CoreCourseModuleComponent],
  template: `@if (created) {
      @for (module of modules; track module.id) {
        <core-course-module
          [module]="module"
          [courseId]="courseId"
          [section]="section"
          [downloadEnabled]="downloadEnabled"
          (completionChanged)="completionChanged.emit($event)"
          (statusChanged)="statusChanged.emit($event)"
        />
      }
    } @else {
      <span tabindex="0" (focus)="enter()"></span>
    }`,
  styles: `
    :host {
      display: block;
      content-visibility: auto;
    }
    :host(:not(:last-child)) {
      border-bottom: 1px solid var(--line);
    }
  `,
  host: {
    role: 'presentation',
    '[style.contain-intrinsic-block-size]': 'expectedHeight',
    '(contentvisibilityautostatechange)': 'visibilityChanged($event)',
  },
})
export class CoreCourseModuleChunkComponent implements OnChanges {
  @Input({ required: true }) modules!: CoreCourseModuleRecord[];
  @Input({ required: true }) courseId!: number;
  @Input() section?: CoreCourseSectionRecord;
  @Input() downloadEnabled = false;
  /** Makes the rows at once. */
  @Input() eager = false;

  @Output() readonly completionChanged = new EventEmitter<CoreCourseCompletionRecord>();
  @Output() readonly statusChanged = new EventEmitter<CoreCourseModuleStatusChange>();

  created = !('oncontentvisibilityautostatechange' in document.documentElement);

  protected get expectedHeight(): string {
    return `auto ${this.modules.length * ROW_HEIGHT}px`;
  }

  private readonly changeDetector = inject(ChangeDetectorRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngOnChanges(): void {
    // The browser doesn't tell when something comes into sight that is selected, as after Ctrl+A on the page before.
    this.created ||= this.eager || getSelection()?.type === 'Range';
  }

  /** The keyboard gets here before the eye does: what is not there can't be reached. */
  protected enter(): void {
    this.created = true;
    this.changeDetector.reattach();
    this.changeDetector.detectChanges();
    this.element.querySelector<HTMLElement>('button, a')?.focus();
  }

  protected visibilityChanged(event: Event): void {
    if (event.target !== this.element) {
      return;
    }
    if ((event as Event & { skipped: boolean }).skipped) {
      this.changeDetector.detach();
    } else {
      this.created = true;
      this.changeDetector.reattach();
    }
  }
}
