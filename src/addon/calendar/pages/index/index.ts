import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCoursesProvider } from '@core/courses/providers/courses';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';

import { newFilter } from '../../classes/events';
import { AddonCalendarCalendarComponent } from '../../components/calendar/calendar';
import { AddonCalendarOfflineProvider } from '../../providers/offline';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonCalendarIndexPage: {
      /** Opened at once. */
      eventId?: number;
      year?: number;
      month?: number;
    };
  }
}

/** Where the calendar begins: a month of it. */
@Component({
  selector: 'page-addon-calendar-index',
  imports: [
    AddonCalendarCalendarComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonFab,
    IonFabButton,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'index.html',
})
export class AddonCalendarIndexPage implements OnInit {
  @ViewChild(AddonCalendarCalendarComponent) calendarComponent!: AddonCalendarCalendarComponent;

  private readonly courses = inject(CoreCoursesProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly params = inject(CoreNavParams<'AddonCalendarIndexPage'>);

  readonly content = new CoreLoader<{ courses: CoreCourseRecord[]; hasOffline: boolean }>({
    fetch: async ({ siteId, preSets }) => {
      const [courses, waiting] = await Promise.all([
        // Without them the filter offers the types alone.
        this.courses.getUserCourses(siteId, preSets).catch(() => []),
        this.offline.getItems(undefined, siteId),
      ]);

      return { courses, hasOffline: waiting.length > 0 };
    },
    reloadOn: [CoreOfflineQueue.CHANGED],
    errorMessage: 'addon.calendar.errorloadevents',
  });

  readonly year = this.params.get('year');
  readonly month = this.params.get('month');
  readonly filter = newFilter();

  ngOnInit(): void {
    const eventId = this.params.get('eventId');
    if (eventId) {
      void this.gotoEvent(eventId);
    }
    void this.content.load();
  }

  async refresh(refresher: { complete(): unknown }): Promise<void> {
    await Promise.all([this.content.refresh(), this.calendarComponent.refreshData()]);
    refresher.complete();
  }

  openFilter(event: Event): void {
    void this.navigator.openPopover(
      'AddonCalendarFilterPopoverComponent',
      { courses: this.content.value?.courses ?? [], filter: this.filter },
      event,
    );
  }

  async gotoEvent(eventId: number): Promise<void> {
    if (eventId < 0) {
      await this.openEdit(eventId);
    } else {
      await this.nav.push('AddonCalendarEventPage', { id: eventId });
    }
  }

  async openEdit(eventId?: number): Promise<void> {
    const { courseId } = this.filter;
    await this.nav.push('AddonCalendarEditEventPage', { ...(eventId && { eventId }), ...(courseId && { courseId }) });
  }
}
