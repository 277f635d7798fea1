import { Component, type DoCheck, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreGroupRecord } from '@classes/server';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { problemsOf } from '../../classes/form';
import { idsOf } from '../../classes/pending';
import { AddonCalendarDateTimeComponent } from '../../components/date-time/date-time';
import { AddonCalendarProvider } from '../../providers/calendar';
import {
  AddonCalendarOfflineProvider,
  type AddonCalendarSaveWork,
  type AddonCalendarSent,
} from '../../providers/offline';
import type { AddonCalendarAccess, AddonCalendarSubmitEventData } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonCalendarEditEventPage: {
      /** Below 0 for an event that the site doesn't have yet; nothing for a new one. */
      eventId?: number;
      courseId?: number | string;
      /** When a new event begins, in milliseconds. */
      timestamp?: number;
    };
  }
}

const MINUTE = 60;

interface EditContent {
  access: AddonCalendarAccess;
  /** What the user may add. Names are translation keys. */
  eventTypes: { name: string; value: string }[];
  work: AddonCalendarSaveWork;
  localId?: number;
  answer?: AddonCalendarSent;
}

/** The form of an event. */
@Component({
  selector: 'page-addon-calendar-edit-event',
  imports: [
    AddonCalendarDateTimeComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonButton,
    IonContent,
    IonHeader,
    IonSpinner,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'edit-event.html',
  styleUrl: 'edit-event.scss',
})
export class AddonCalendarEditEventPage implements DoCheck, OnInit {
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly groupsProvider = inject(CoreGroupsProvider);
  private readonly params = inject(CoreNavParams<'AddonCalendarEditEventPage'>);
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** Nothing for a new event. */
  eventId = Number(this.params.get('eventId')) || undefined;
  readonly component = AddonCalendarProvider.COMPONENT;
  advanced = false;
  private groupCourseId?: number;

  /** Those of the chosen course that the user is in. */
  readonly courseGroups = new CoreLoader<CoreGroupRecord[]>({
    fetch: async ({ siteId, preSets }) =>
      this.groupCourseId ? this.groupsProvider.getUserGroupsInCourse(this.groupCourseId, siteId, preSets) : [],
    errorMessage: 'addon.calendar.errorloadgroups',
  });

  readonly eventForm = new CoreForm<AddonCalendarSaveWork, AddonCalendarSent>({
    offline: inject(AddonCalendarOfflineProvider),
    check: ({ data }) => problemsOf(data),
    describe: (path, theirs) => this.describe(path, theirs),
    saved: (answer, work) => this.returnToList(work, answer),
    removed: () => void this.returnToList(),
    asksBeforeLeaving: true,
    // A new one may still become the user's own.
    canStillSave: async ({ work: { eventid }, siteId, preSets }) =>
      eventid < 0 || (await this.calendar.readEvent(eventid, siteId, preSets)).canedit,
  });

  readonly content = new CoreLoader<EditContent>({
    fetch: async ({ siteId, preSets }) => {
      const [access, edited] = await Promise.all([
        // How old the event is doesn't depend on it.
        this.calendar.getAccess(siteId, { ...preSets, onStored: undefined }),
        this.calendar.getWork(this.eventId, siteId, preSets),
      ]);
      const types = new Set([...access.types, ...(this.eventId ? [edited.work.data.eventtype] : [])]);

      return {
        access,
        eventTypes: [...types].map((value) => ({ name: `addon.calendar.type${value}`, value })),
        ...edited,
      };
    },
    invalidate: (siteId) => this.calendar.invalidateTimeFormat(siteId),
    onShown: ({ eventTypes, work, localId, answer }) => {
      const isNew = !this.eventId;
      // It may have got its real id since the page that leads here was drawn.
      this.eventId &&= idsOf({ work, answer })[0];
      const value = isNew ? { ...work, data: { ...work.data, ...this.beginData(eventTypes) } } : work;
      void this.eventForm.begin({
        value,
        localId,
        about: 'new',
        // Two events with one id would be shown, changed and deleted as one.
        next: async () => ({ eventid: await this.calendar.newId(this.content.siteId) }),
        askedAt: work.eventid > 0 ? this.content.askedAt : undefined,
      });
    },
    // Once the site has a new one, it is read again under another id, and so for another form.
    isEdited: () => this.eventForm.isOpen && this.eventForm.value.eventid < 0 && this.eventForm.isInUse,
    hasUnsaved: () => this.eventForm.isInUse,
    errorMessage: 'addon.calendar.errorloadevent',
  });

  get title(): string {
    return this.eventId ? 'addon.calendar.editevent' : 'addon.calendar.newevent';
  }

  get data(): AddonCalendarSubmitEventData {
    return this.eventForm.value.data;
  }

  get loadingGroups(): boolean {
    return !this.courseGroups.loaded;
  }

  get groups(): CoreGroupRecord[] {
    const groups = this.courseGroups.value ?? [];
    const { groupid, groupname, course, courseid = course?.id } = this.eventForm.value.original ?? {};
    // Teachers change events of groups that they aren't in.
    const isMissing =
      groupid && courseid === this.groupCourseId && this.groupCourseId && !groups.some(({ id }) => id === groupid);

    return isMissing ? [{ id: groupid, name: groupname ?? this.translate.instant('core.group') }, ...groups] : groups;
  }

  /** How many others the event's series has. */
  get otherEventsCount(): number {
    return (this.eventForm.value.original?.eventcount ?? 1) - 1;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  ngDoCheck(): void {
    const { groupcourseid } = this.data ?? {};
    if (groupcourseid !== this.groupCourseId) {
      this.groupCourseId = groupcourseid;
      void this.courseGroups.restart();
    }
  }

  toggleAdvanced(): void {
    this.advanced = !this.advanced;
  }

  /** An event that is moved keeps its length. */
  move(time?: number): void {
    const { data } = this;
    if (time && data.timestart) {
      data.timedurationuntil = (data.timedurationuntil ?? data.timestart) + time - data.timestart;
    }
    data.timestart = time!;
  }

  async discard(): Promise<void> {
    try {
      await this.eventForm.confirmRemoval();
      await this.eventForm.discard();
      // It may have reached the site a moment ago.
      await this.calendar.deleteEvent(this.eventId!, true, this.content.siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.calendar.errordiscard', true);

      return;
    }
    await this.returnToList();
  }

  private beginData(eventTypes: EditContent['eventTypes']): Partial<AddonCalendarSubmitEventData> {
    const time = Math.floor((this.params.get('timestamp') || this.timeUtils.now()) / 1000);
    const timestart = time - (time % MINUTE);

    return {
      timestart,
      timedurationuntil: timestart,
      eventtype: eventTypes.length === 1 ? eventTypes[0].value : '',
      // The filter of a page gives it as a text.
      courseid: Number(this.params.get('courseId')) || undefined,
    };
  }

  private async returnToList(work?: AddonCalendarSaveWork, answer?: AddonCalendarSent): Promise<void> {
    const { siteId } = this.content;
    if (!work) {
      this.events.trigger(AddonCalendarProvider.NEW_EVENT_DISCARDED_EVENT, {}, siteId);
    } else {
      const event = await this.calendar.showSaved(work, answer, siteId);
      const name = work.eventid > 0 ? AddonCalendarProvider.EDIT_EVENT_EVENT : AddonCalendarProvider.NEW_EVENT_EVENT;
      this.events.trigger(name, { event }, siteId);
    }
    if (this.splitView?.isOn()) {
      // The pane goes on with a new event: saving the same one again would make a second.
      this.eventId = undefined;
      this.advanced = false;
      await this.content.restart();
    } else {
      this.eventForm.close();
    }
  }

  private describe(path: string, theirs: any): string | undefined {
    const { access } = this.content.value!;
    const field = path.split('.').pop();
    switch (field) {
      case 'timestart':
      case 'timedurationuntil':
        return this.timeUtils.formatDate(theirs * 1000);
      case 'eventtype':
        return this.translate.instant(`addon.calendar.type${theirs}`);
      case 'courseid':
      case 'groupcourseid':
        return access.courses.find(({ id }) => id === theirs)?.fullname;
      case 'groupid':
        return this.groups.find(({ id }) => id === theirs)?.name;
      case 'categoryid':
        return access.categories.find(({ id }) => id === theirs)?.name;
      default:
        return undefined;
    }
  }
}
