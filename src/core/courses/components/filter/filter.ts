import { Component, type ElementRef, EventEmitter, Input, Output, ViewChild } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';

/** The field that narrows a list of courses while the user types, with how many are left. */
@Component({
  selector: 'core-courses-filter',
  imports: [CoreComponentsModule, CorePipesModule],
  template: `<div class="core-courses-filter" role="search">
      <core-icon name="search" />
      <input
        #field
        type="search"
        autocomplete="off"
        [placeholder]="'core.courses.filtermycourses' | translate"
        [attr.aria-label]="'core.courses.filtermycourses' | translate"
        [value]="text"
        (input)="changed.emit($event)"
        (keydown.escape)="changed.emit()"
      />
      <button
        type="button"
        class="core-icon-button"
        [attr.aria-label]="'core.close' | translate"
        (click)="changed.emit()"
      >
        <core-icon name="close" />
      </button>
    </div>
    <p role="status">{{ 'core.courses.found' | translate: { found, total } }}</p>`,
  styleUrl: 'filter.scss',
})
export class CoreCoursesFilterComponent {
  @ViewChild('field') private field!: ElementRef<HTMLInputElement>;

  @Input() text = '';
  @Input() found = 0;
  @Input() total = 0;
  /** With the event of the field; with nothing when the user closes the filter. */
  @Output() readonly changed = new EventEmitter<Event | undefined>();

  focus(): void {
    this.field.nativeElement.focus();
  }
}
