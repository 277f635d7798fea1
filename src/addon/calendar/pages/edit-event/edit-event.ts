import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreGroupRecord } from '@classes/server';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSyncProvider } from '@providers/sync';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonCalendarEventRecord } from '../../classes/events';
import { type AddonCalendarForm, formOfEvent, problemOf, toSubmitData } from '../../classes/form';
import { AddonCalendarDateTimeComponent } from '../../components/date-time/date-time';
import { AddonCalendarProvider } from '../../providers/calendar';
import { AddonCalendarHelperProvider } from '../../providers/helper';
import type { AddonCalendarSaveWork } from '../../providers/offline';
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

const MINUTE = 60000;

interface EditContent {
  access: AddonCalendarAccess;
  /** What the user may add. Names are translation keys. */
  eventTypes: { name: string; value: string }[];
  event?: AddonCalendarEventRecord;
  /** What the user has written, while the site doesn't have it. */
  item?: CoreOfflineItem<AddonCalendarSaveWork>;
}

/** The form of an event. */
@Component({
  selector: 'page-addon-calendar-edit-event',
  imports: [
    AddonCalendarDateTimeComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonButton,
    IonContent,
    IonHeader,
    IonSpinner,
    IonTitle,
    IonToolbar,
    ReactiveFormsModule,
  ],
  templateUrl: 'edit-event.html',
  styleUrl: 'edit-event.scss',
})
export class AddonCalendarEditEventPage implements OnDestroy, OnInit {
  private readonly calendar = inject(AddonCalendarProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly groupsProvider = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonCalendarHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly params = inject(CoreNavParams<'AddonCalendarEditEventPage'>);
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });
  private readonly sync = inject(CoreSyncProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** Nothing for a new event. */
  eventId = Number(this.params.get('eventId')) || undefined;
  readonly component = AddonCalendarProvider.COMPONENT;
  readonly eventForm = this.makeForm();
  groups: CoreGroupRecord[] = [];
  loadingGroups = false;
  /** The groups of the chosen course are known. */
  courseGroupSet = false;
  advanced = false;
  private originalData?: AddonCalendarForm;
  /** Nothing of this event is sent while it is being written. */
  private blockedId?: number;

  readonly content = new CoreLoader<EditContent>({
    fetch: async ({ siteId, preSets }) => {
      const [access, saved] = await Promise.all([
        this.calendar.getAccess(siteId, preSets),
        this.eventId ? this.calendar.getEventToEdit(this.eventId, siteId, preSets) : undefined,
      ]);
      const types = new Set([...access.types, ...(saved ? [saved.event.eventtype] : [])]);

      return {
        access,
        eventTypes: [...types].map((value) => ({ name: `addon.calendar.type${value}`, value })),
        ...saved,
      };
    },
    invalidate: (siteId) => this.calendar.invalidateTimeFormat(siteId),
    show: (content) => this.fill(content),
    isEdited: () => this.hasChanged,
    errorMessage: 'addon.calendar.errorloadevent',
  });

  get title(): string {
    return this.eventId ? 'addon.calendar.editevent' : 'addon.calendar.newevent';
  }

  /** How many others the event's series has. */
  get otherEventsCount(): number {
    return (this.content.value?.event?.eventcount ?? 1) - 1;
  }

  private get hasChanged(): boolean {
    return this.helper.hasEventDataChanged(this.eventForm.getRawValue(), this.originalData);
  }

  ngOnInit(): void {
    this.blockSync();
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

  toggleAdvanced(): void {
    this.advanced = !this.advanced;
  }

  async groupCourseSelected(courseId: number): Promise<void> {
    this.eventForm.patchValue({ groupid: null });
    await this.loadGroups(courseId).catch((error) => this.domUtils.showErrorModal(error));
  }

  async submit(): Promise<void> {
    const form = this.eventForm.getRawValue() as AddonCalendarForm;
    const problem = problemOf(form, this.timeUtils);
    if (problem) {
      this.domUtils.showErrorModal(problem, true);

      return;
    }
    const { siteId, value } = this.content;
    const modal = this.domUtils.showModalLoading('core.sending', true);
    let event: AddonCalendarEventRecord;
    try {
      const data = toSubmitData(form, this.timeUtils, value?.event?.repeatid);
      ({ event } = await this.calendar.submitEvent(this.eventId, data, siteId));
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.calendar.errorsend', true);

      return;
    } finally {
      modal.dismiss();
    }
    // From here on it is saved, whatever happens to the page.
    await this.returnToList(event);
  }

  async discard(): Promise<void> {
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('core.areyousure'),
        undefined,
        this.translate.instant('core.discard'),
      );
      // It may have reached the site a moment ago.
      await this.calendar.deleteEvent(this.eventId!, true, this.content.siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.calendar.errordiscard', true);

      return;
    }
    await this.returnToList();
  }

  private async loadGroups(courseId: number): Promise<void> {
    this.groups = [];
    this.courseGroupSet = false;
    this.loadingGroups = true;
    // Another course may be chosen meanwhile.
    const isWanted = (): boolean => this.eventForm.value.groupcourseid === courseId;
    try {
      const groups = await this.groupsProvider.getUserGroupsInCourse(courseId, this.content.siteId);
      if (isWanted()) {
        this.groups = groups;
        this.courseGroupSet = true;
      }
    } finally {
      this.loadingGroups &&= !isWanted();
    }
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
    if (this.splitView?.isOn()) {
      // The pane goes on with a new event: saving the same one again would make a second.
      this.eventId = undefined;
      this.advanced = false;
      this.eventForm.reset();
      await this.content.restart();
    } else {
      await this.nav.remove(this);
    }
  }

  private blockSync(): void {
    this.unblockSync();
    if (this.eventId) {
      this.blockedId = this.eventId;
      this.sync.blockOperation(this.component, this.blockedId, '', this.content.siteId);
    }
  }

  private unblockSync(): void {
    if (this.blockedId) {
      this.sync.unblockOperation(this.component, this.blockedId, '', this.content.siteId);
      this.blockedId = undefined;
    }
  }

  /** What the user has written stays when the lists are read again. */
  private fill({ eventTypes, event, item }: EditContent): void {
    if (this.hasChanged) {
      return;
    }
    const { eventtype } = this.eventForm.controls;
    if (event) {
      // It may have got its real id since the page that leads here was drawn.
      this.eventId = event.id;
      this.blockSync();
      this.eventForm.patchValue(formOfEvent(event, this.timeUtils, item?.work.data));
    } else if (eventTypes.length === 1) {
      eventtype.setValue(eventTypes[0].value);
    }
    eventtype[eventTypes.length === 1 ? 'disable' : 'enable']();
    this.originalData = structuredClone(this.eventForm.getRawValue()) as AddonCalendarForm;
    const { groupcourseid } = this.eventForm.value;
    if (groupcourseid) {
      this.loadGroups(groupcourseid).catch((error) => this.domUtils.showErrorModal(error));
    }
  }

  private makeForm() {
    const time = this.params.get('timestamp') || this.timeUtils.now();
    const start = this.timeUtils.toDatetimeFormat(time - (time % MINUTE));
    const text = (value = '') => new FormControl(value, { nonNullable: true });
    const required = (value = '') => new FormControl(value, { nonNullable: true, validators: Validators.required });
    const choice = (value: number | null = null) => new FormControl(value);
    const form = new FormGroup({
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
    const { timestart, timedurationuntil } = form.controls;
    let before = start;
    // An event that is moved keeps its length.
    timestart.valueChanges.subscribe((after) => {
      if (after) {
        const moved = this.timeUtils.convertToTimestamp(after) - this.timeUtils.convertToTimestamp(before);
        const until = this.timeUtils.convertToTimestamp(timedurationuntil.value) + moved;
        timedurationuntil.setValue(this.timeUtils.toDatetimeFormat(until * 1000));
        before = after;
      }
    });

    return form;
  }
}
