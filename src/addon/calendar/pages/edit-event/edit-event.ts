import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreGroupRecord } from '@classes/server';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSyncProvider } from '@providers/sync';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { type AddonCalendarEventRecord, toRecord, withForm } from '../../classes/events';
import { type AddonCalendarForm, formOfEvent, problemOf, toSubmitData } from '../../classes/form';
import { AddonCalendarProvider } from '../../providers/calendar';
import { AddonCalendarHelperProvider } from '../../providers/helper';
import { AddonCalendarOfflineProvider } from '../../providers/offline';
import type { AddonCalendarAccess } from '../../server';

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

interface EditContent {
  access: AddonCalendarAccess;
  event?: AddonCalendarEventRecord;
  /** The event has not reached the site. */
  hasOffline: boolean;
  /** How often a new event is to be repeated. */
  repeats?: number;
}

/** The form of an event. */
@Component({
  selector: 'page-addon-calendar-edit-event',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
    ReactiveFormsModule,
  ],
  templateUrl: 'edit-event.html',
})
export class AddonCalendarEditEventPage implements OnInit, OnDestroy {
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly groupsProvider = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly params = inject(CoreNavParams<'AddonCalendarEditEventPage'>);
  private readonly sync = inject(CoreSyncProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly eventId = this.params.get('eventId');
  readonly title = this.eventId ? 'addon.calendar.editevent' : 'addon.calendar.newevent';
  readonly component = AddonCalendarProvider.COMPONENT;
  readonly eventForm = this.makeForm();
  groups: CoreGroupRecord[] = [];
  advanced = false;
  private originalData?: AddonCalendarForm;

  readonly content = new CoreLoader<EditContent>({
    fetch: async ({ siteId, preSets }) => {
      const access = await this.calendar.getAccess(siteId, preSets);
      const waiting = this.eventId ? await this.offline.getForm(this.eventId, siteId) : undefined;
      const event = waiting
        ? toRecord(withForm({ ...waiting.work.original, id: this.eventId! }, waiting.work.data))
        : this.eventId
          ? await this.calendar.getEvent(this.eventId, siteId, preSets)
          : undefined;

      return { access, event, hasOffline: !!waiting, repeats: waiting?.work.data.repeats };
    },
    show: (content) => this.fill(content),
    isEdited: () => this.hasChanged,
    errorMessage: 'addon.calendar.errorloadevent',
  });

  get hasChanged(): boolean {
    return this.helper.hasEventDataChanged(this.eventForm.getRawValue(), this.originalData);
  }

  ngOnInit(): void {
    // Nothing of the event is sent while it is being written.
    if (this.eventId) {
      this.sync.blockOperation(this.component, this.eventId, '', this.content.siteId);
    }
    void this.content.load();
  }

  ngOnDestroy(): void {
    this.unblockSync();
  }

  async ionViewCanLeave(): Promise<boolean> {
    if (this.hasChanged) {
      await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
    }

    return true;
  }

  async groupCourseSelected(courseId: number | null): Promise<void> {
    this.groups = [];
    if (courseId) {
      const groups = await this.groupsProvider.getUserGroupsInCourse(courseId, this.content.siteId).catch((error) => {
        this.domUtils.showErrorModal(error);

        return [];
      });
      // Another course may have been chosen meanwhile.
      if (this.eventForm.value.groupcourseid === courseId) {
        this.groups = groups;
      }
    }
  }

  async submit(): Promise<void> {
    const form = this.eventForm.getRawValue() as AddonCalendarForm;
    const problem = problemOf(form, this.timeUtils);
    if (problem) {
      this.domUtils.showErrorModal(this.translate.instant(problem));

      return;
    }
    const { siteId, value } = this.content;
    const modal = this.domUtils.showModalLoading('core.sending', true);
    let event: AddonCalendarEventRecord;
    try {
      const data = toSubmitData(form, this.timeUtils, value?.event?.repeatid);
      ({ event } = await this.calendar.submitEvent(this.eventId, data, siteId));
    } catch (error) {
      this.domUtils.showErrorModal(error);

      return;
    } finally {
      modal.dismiss();
    }
    // From here on it is saved, whatever happens to the page.
    await this.returnToList(event);
  }

  async discard(): Promise<void> {
    try {
      await this.domUtils.showConfirm(this.translate.instant('core.areyousure'));
      await this.calendar.deleteEvent(this.eventId!, true, this.content.siteId);
    } catch (error) {
      this.domUtils.showErrorModal(error);

      return;
    }
    await this.returnToList();
  }

  private async returnToList(event?: AddonCalendarEventRecord): Promise<void> {
    const { siteId } = this.content;
    this.unblockSync();
    if (!event) {
      this.events.trigger(AddonCalendarProvider.NEW_EVENT_DISCARDED_EVENT, {}, siteId);
    } else if (this.eventId && this.eventId > 0) {
      this.events.trigger(AddonCalendarProvider.EDIT_EVENT_EVENT, { event }, siteId);
    } else {
      this.events.trigger(AddonCalendarProvider.NEW_EVENT_EVENT, { event }, siteId);
    }
    this.originalData = undefined;
    await this.nav.remove(this);
  }

  private unblockSync(): void {
    if (this.eventId) {
      this.sync.unblockOperation(this.component, this.eventId, '', this.content.siteId);
    }
  }

  private fill({ access, event, repeats }: EditContent): void {
    if (event) {
      this.eventForm.patchValue(formOfEvent(event, this.timeUtils));
      if (repeats) {
        this.eventForm.patchValue({ repeat: true, repeats });
      }
      void this.groupCourseSelected(this.eventForm.value.groupcourseid ?? null);
    } else if (access.types.length === 1) {
      this.eventForm.patchValue({ eventtype: access.types[0] });
    }
    this.originalData = structuredClone(this.eventForm.getRawValue()) as AddonCalendarForm;
  }

  private makeForm() {
    const start = this.timeUtils.toDatetimeFormat(this.params.get('timestamp'));
    const text = (value = '') => new FormControl(value, { nonNullable: true });
    const required = (value = '') => new FormControl(value, { nonNullable: true, validators: Validators.required });
    const choice = (value: number | null = null) => new FormControl<number | null>(value);

    return new FormGroup({
      name: required(),
      timestart: required(start),
      eventtype: required(),
      categoryid: choice(),
      // The filter of a page gives it as a text.
      courseid: choice(Number(this.params.get('courseId')) || null),
      groupcourseid: choice(),
      groupid: choice(),
      description: text(),
      location: text(),
      duration: new FormControl<0 | 1 | 2>(0, { nonNullable: true }),
      timedurationuntil: text(start),
      timedurationminutes: new FormControl<string | number>('', { nonNullable: true }),
      repeat: new FormControl(false, { nonNullable: true }),
      repeats: new FormControl<string | number>('1', { nonNullable: true }),
      repeateditall: new FormControl<0 | 1>(1, { nonNullable: true }),
    });
  }
}
