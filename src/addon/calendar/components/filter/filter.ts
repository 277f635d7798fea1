/*
 * Lets the user switch kinds of events on and off and choose a course. The controls work on
 * `types` and `courseId`, which start from the page's filter. A change writes both back into that
 * same object and then triggers an event with it, so whoever holds the object and whoever listens
 * see one state.
 */
import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonToggle } from '@ionic/angular/ion-toggle';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavParams } from '@providers/nav/page-view';

import { type AddonCalendarFilterRecord, EVENT_ICONS } from '../../classes/events';
import { AddonCalendarProvider } from '../../providers/calendar';

/**
 * Merges the parameters into the shared interface, from which `CoreNavParams` takes their types by
 * the name of the popover.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    AddonCalendarFilterPopoverComponent: {
      courses: CoreCourseRecord[];
      /** The page's own: it is changed in place. */
      filter: AddonCalendarFilterRecord;
    };
  }
}

/** Chooses which events a page shows. */
@Component({
  selector: 'addon-calendar-filter-popover',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, FormsModule, IonItem, IonList, IonToggle],
  templateUrl: 'filter.html',
  styles: `
    ion-list.md {
      flex: none;
      margin: 0;
      border: 0;
      border-radius: 0;
      box-shadow: none;
    }

    fieldset {
      padding: var(--space-3) var(--space-4);
      border-top: 1px solid var(--line);
    }
  `,
})
export class AddonCalendarFilterPopoverComponent {
  private readonly params = inject(CoreNavParams<'AddonCalendarFilterPopoverComponent'>);
  private readonly events = inject(CoreEventsProvider);
  /**
   * Stands before `types` and `courseId`, whose initial values are read from it.
   */
  private readonly filter: AddonCalendarFilterRecord = this.params.get('filter');

  readonly courses: CoreCourseRecord[] = this.params.get('courses');
  readonly typeIcons = EVENT_ICONS;
  readonly typeKeys = Object.keys(EVENT_ICONS);
  /**
   * Only an explicit false switches a kind off; one that the filter doesn't mention counts as
   * shown.
   */
  readonly types: Record<string, boolean> = Object.fromEntries(
    this.typeKeys.map((type) => [type, this.filter[type] !== false]),
  );
  /** Empty for all courses. */
  courseId = String(this.filter.courseId ?? '');

  get canChooseCourse(): boolean {
    return ['course', 'category', 'group'].some((type) => this.types[type]);
  }

  onChange(): void {
    Object.assign(this.filter, this.types);
    // Ids are compared as text, since `courseId` is a string. Without a match the category is
    // cleared too.
    const course = this.courses.find(({ id }) => String(id) === this.courseId);
    this.filter.courseId = this.courseId || undefined;
    this.filter.categoryId = course?.categoryid ? String(course.categoryid) : undefined;
    // A course alone is enough, even with all kinds on; so is one kind that is off.
    this.filter.filtered = !!this.courseId || Object.values(this.types).includes(false);
    // Comes last, so that listeners find the filter complete.
    this.events.trigger(AddonCalendarProvider.FILTER_CHANGED, this.filter);
  }
}
