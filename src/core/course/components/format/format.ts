import {
  Component,
  ElementRef,
  EventEmitter,
  Injector,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type QueryList,
  type SimpleChanges,
  type Type,
  ViewChild,
  ViewChildren,
  inject,
} from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';

import { type Flag, flag } from '@classes/flag';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { type CoreModalResult, CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { countCompletion } from '../../classes/completion-count';
import { sumContentsSize } from '../../classes/contents-size';
import { CoreCourseProvider } from '../../providers/course';
import { type CoreCourseComponent, CoreCourseFormatDelegate } from '../../providers/format-delegate';
import { type CoreCourseDownloadProgress, CoreCourseHelperProvider } from '../../providers/helper';
import {
  CoreCourseModulePrefetchDelegate,
  type CoreCourseModuleStatusChange,
} from '../../providers/module-prefetch-delegate';
import type { CoreCourseCompletionRecord, CoreCourseSectionRecord } from '../../server';
import { CoreCourseSectionComponent, isListed } from '../section/section';
import { CoreCourseSectionDownloadComponent } from '../section/section-download';

/** No section of a site has this id. */
const ALL_SECTIONS_ID = -2;
/** How many sections appear at a time when all are shown. */
const SECTIONS_PER_LOAD = 20;
/** Downloads of many modules end close together; the sections follow this often, in milliseconds. */
const STATUS_DELAY = 500;

/** The contents of a course: one section or all of them, as the course's format lays them out. */
@Component({
  selector: 'core-course-format',
  imports: [
    CoreComponentsModule,
    CoreCourseSectionComponent,
    CoreCourseSectionDownloadComponent,
    CoreDirectivesModule,
    CorePipesModule,
  ],
  templateUrl: 'format.html',
  styleUrl: 'format.scss',
})
export class CoreCourseFormatComponent implements OnChanges, OnDestroy {
  @Input({ required: true }) course!: CoreCourseRecord;
  @Input('sections') courseSections?: CoreCourseSectionRecord[];
  @Input({ transform: flag }) downloadEnabled: Flag = false;
  @Input() initialSectionId?: number | string;
  @Input() initialSectionNumber?: number | string;
  /** An activity to bring the user to. */
  @Input() moduleId?: number | string;

  /** Carries the completion of an activity that the user has changed. */
  @Output() readonly completionChanged = new EventEmitter<CoreCourseCompletionRecord>();

  @ViewChildren(CoreDynamicComponent) dynamicComponents?: QueryList<CoreDynamicComponent>;
  @ViewChild('blocks') private blocksHost?: CoreDynamicComponent;
  @ViewChild('whole') private wholeHost?: CoreDynamicComponent;

  /** The course's sections, behind the entry that stands for all of them where the format has one. */
  sections: CoreCourseSectionRecord[] = [];
  selectedSection?: CoreCourseSectionRecord;
  previousSection?: CoreCourseSectionRecord;
  nextSection?: CoreCourseSectionRecord;
  displaySectionSelector = true;
  sectionSelectorExpanded = false;
  /** Position of the last section that is shown, where all of them are. */
  showSectionId = SECTIONS_PER_LOAD;
  readonly allSectionsId = ALL_SECTIONS_ID;
  readonly stealthModulesSectionId = CoreCourseProvider.STEALTH_MODULES_SECTION_ID;

  /** The component of the course's format, if it replaces the standard display. */
  courseFormatComponent?: CoreCourseComponent;
  singleSectionComponent?: CoreCourseComponent;
  allSectionsComponent?: CoreCourseComponent;
  data: Record<string, unknown> = {};
  /** The format's own components are known, so that the standard display doesn't flash up before them. */
  ready = false;

  blocksColumn?: Type<unknown>;
  blocksData: Record<string, unknown> = {};
  /** "4 of 7 done", for what is shown. */
  progressText = '';
  /** The same in percent. The site doesn't know yet what was marked without a connection. */
  progress?: number;
  /** The size of the site's files in the shown sections. */
  selectedSize = '';
  /** The size of what is stored of the shown sections, as a text. */
  downloadedSize = '';
  /** Something of what is shown is stored. Texts alone take up nothing that is counted. */
  isStored = false;

  private readonly content = inject(IonContent, { optional: true });
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly helper = inject(CoreCourseHelperProvider);
  private readonly injector = inject(Injector);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly prefetchDelegate = inject(CoreCourseModulePrefetchDelegate);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private allSections?: CoreCourseSectionRecord;
  private statusTimer?: ReturnType<typeof setTimeout>;
  private destroyed = false;

  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly observers = [
    this.events.on(
      CoreCourseModulePrefetchDelegate.MODULE_STATUS_CHANGED,
      (change) => this.onModuleStatusChange(change),
      this.siteId,
    ),
    // A plugin of the site may bring the format after the course was opened.
    this.events.on(CoreEventsProvider.SITE_PLUGINS_LOADED, () => void this.followFormat(), this.siteId),
  ];

  get downloadProgress(): CoreCourseDownloadProgress | undefined {
    return this.helper.getCourseProgress(this.course.id);
  }

  /** The course as any other looks, also where its format has nothing to show for itself. */
  get showsStandard(): boolean {
    return this.ready && (!this.courseFormatComponent || !!this.wholeHost?.instance?.hasFailed);
  }

  get showsSelector(): boolean {
    return this.displaySectionSelector && !!this.courseSections?.length;
  }

  /** The site may have added sections meanwhile. */
  get canLoadMore(): boolean {
    return this.selectedSection?.id === ALL_SECTIONS_ID && this.showSectionId < this.sections.length - 1;
  }

  get isEmpty(): boolean {
    return !this.realSections.some((section) => isListed(section) && section.hasContent);
  }

  get showsProgress(): boolean {
    const { progress, completionusertracked } = this.course;

    return (
      this.selectedSection?.id === ALL_SECTIONS_ID &&
      progress != null &&
      progress >= 0 &&
      completionusertracked !== false
    );
  }

  get selectedName(): string {
    return this.selectedSection?.formattedName || this.selectedSection?.name || '';
  }

  ngOnChanges(changes: SimpleChanges): void {
    if (changes['course']) {
      this.displaySectionSelector = this.formats.displaySectionSelector(this.course);
      void this.loadComponents();
    }
    if (changes['courseSections'] && this.courseSections) {
      this.setSections(this.courseSections);
    }
    if (changes['downloadEnabled'] && this.downloadEnabled) {
      this.sections.forEach((section) => (section.isCalculating = true));
      void this.loadStatus();
    }
    this.data = {
      course: this.course,
      sections: this.sections,
      initialSectionId: this.initialSectionId,
      initialSectionNumber: this.initialSectionNumber,
      downloadEnabled: this.downloadEnabled,
      moduleId: this.moduleId,
      completionChanged: this.completionChanged,
      coreCourseFormatComponent: this,
    };
    this.blocksData = { courseId: this.course.id, downloadEnabled: !!this.downloadEnabled };
  }

  ngOnDestroy(): void {
    this.destroyed = true;
    this.observers.forEach((observer) => observer.off());
    clearTimeout(this.statusTimer);
  }

  async showSectionSelector(_event?: Event): Promise<void> {
    if (this.sectionSelectorExpanded) {
      return;
    }
    this.sectionSelectorExpanded = true;
    const { data }: CoreModalResult<CoreCourseSectionRecord> = await this.navigator.openModal(
      'CoreCourseSectionSelectorPage',
      {
        sections: this.sections,
        selected: this.selectedSection,
        course: this.course,
      },
    );
    this.sectionSelectorExpanded = false;

    // Newer contents may have come while the user was choosing.
    const section = this.sections.find(({ id }) => id === data?.id);
    if (section) {
      this.sectionChanged(section);
    }
  }

  sectionChanged(section: CoreCourseSectionRecord): void {
    const isNew = section.id !== this.selectedSection?.id;
    this.selectedSection = section;

    const steps = this.realSections.filter((candidate) => isListed(candidate) && candidate.uservisible !== false);
    const position = steps.findIndex(({ id }) => id === section.id);
    this.previousSection = steps[position - 1];
    this.nextSection = position < 0 ? undefined : steps[position + 1];
    this.updateProgress();
    const size = sumContentsSize(this.modulesOf(section));
    this.selectedSize = size ? this.textUtils.bytesToSize(size) : '';
    void this.loadDownloadedSize();

    if (isNew) {
      this.showSectionId = SECTIONS_PER_LOAD;
      this.domUtils.scrollToTop(this.content);
    }
  }

  /** From the foot of one section to the beginning of another, where the keyboard and readers of the screen go on. */
  protected goTo(section: CoreCourseSectionRecord): void {
    this.sectionChanged(section);
    this.element.querySelector<HTMLElement>('#core-course-section-button')?.focus({ preventScroll: true });
  }

  showMoreActivities(infiniteComplete?: () => void): void {
    this.showSectionId += SECTIONS_PER_LOAD;
    infiniteComplete?.();
  }

  /** @param refresh Replaces what is stored. */
  async prefetch(section: CoreCourseSectionRecord, refresh = false): Promise<void> {
    try {
      await this.helper.confirmAndPrefetchSection(section, this.modulesOf(section), this.course.id, refresh);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
    } finally {
      await this.loadStatus();
    }
  }

  /** Deletes what is stored of the section, or of all sections. */
  async removeFiles(section: CoreCourseSectionRecord): Promise<void> {
    try {
      const modules = this.modulesOf(section);
      await this.helper.confirmRemoveFiles(this.downloadedSize, modules, this.siteId);
      await this.prefetchDelegate.removeModulesFiles(modules, this.course.id, this.siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordeletefile', true);
    } finally {
      await this.loadStatus();
    }
  }

  onCompletionChange(completion: CoreCourseCompletionRecord): void {
    this.updateProgress();
    this.completionChanged.emit(completion);
  }

  onModuleStatusChange(_change?: CoreCourseModuleStatusChange): void {
    this.statusTimer ??= setTimeout(() => {
      this.statusTimer = undefined;
      void this.loadStatus();
    }, STATUS_DELAY);
  }

  /** The user refreshes the page. */
  async doRefresh(): Promise<void> {
    await Promise.all(
      [this.blocksHost, ...(this.dynamicComponents ?? [])].map((host) =>
        host?.instance?.doRefresh?.()?.catch?.(() => undefined),
      ),
    );
  }

  /** The page has come to the screen. */
  ionViewDidEnter(): void {
    this.dynamicComponents?.forEach(({ instance }) => instance?.ionViewDidEnter?.());
  }

  ionViewDidLeave(): void {
    this.dynamicComponents?.forEach(({ instance }) => instance?.ionViewDidLeave?.());
  }

  private get realSections(): CoreCourseSectionRecord[] {
    return this.sections.filter(({ id }) => id !== ALL_SECTIONS_ID);
  }

  private async followFormat(): Promise<void> {
    await this.formats.handlersLoaded();
    this.displaySectionSelector = this.formats.displaySectionSelector(this.course);
    this.setSections(this.courseSections ?? []);
    await this.loadComponents();
  }

  private async loadComponents(): Promise<void> {
    const { course } = this;
    const [whole, single, all] = await Promise.all([
      this.formats.getCourseFormatComponent(this.injector, course),
      this.formats.getSingleSectionComponent(this.injector, course),
      this.formats.getAllSectionsComponent(this.injector, course),
    ]);
    this.courseFormatComponent = whole;
    this.singleSectionComponent = single;
    this.allSectionsComponent = all;
    this.ready = true;
    this.blocksColumn = await this.formats.getBlocksColumn();
  }

  /** A refresh hands over new records: what the user was looking at stays on the screen. */
  private setSections(sections: CoreCourseSectionRecord[]): void {
    const previous = new Map(this.sections.map((section) => [section.id, section]));
    for (const section of sections) {
      const { downloadStatus, canCheckUpdates } = previous.get(section.id) ?? {};
      Object.assign(section, { downloadStatus, canCheckUpdates });
    }

    const hasAll = this.formats.canViewAllSections(this.course) && sections.filter(isListed).length > 1;
    this.allSections ??= { id: ALL_SECTIONS_ID, section: ALL_SECTIONS_ID, name: '', modules: [], hasContent: true };
    this.allSections.name = this.translate.instant('core.course.allsections');
    this.sections = hasAll ? [this.allSections, ...sections] : sections;
    this.helper.showRunningDownloads(this.sections, this.course.id);

    const current = this.sections.find(({ id }) => id === this.selectedSection?.id);
    const first = current ?? this.chooseFirstSection();
    if (first) {
      this.sectionChanged(first);
    }
    if (!current && this.moduleId) {
      this.scrollToModule();
    }
    if (this.downloadEnabled) {
      void this.loadStatus();
    }
  }

  private chooseFirstSection(): CoreCourseSectionRecord | undefined {
    const listed = this.realSections.filter((section) => isListed(section) && section.uservisible !== false);
    const wanted =
      (this.moduleId && listed.find(({ modules }) => modules.some(({ id }) => id === Number(this.moduleId)))) ||
      (this.initialSectionId != null && listed.find(({ id }) => id === Number(this.initialSectionId))) ||
      (this.initialSectionNumber != null &&
        listed.find(({ section }) => section === Number(this.initialSectionNumber)));

    if (wanted) {
      return wanted;
    }
    const isOnePageEach = Number(this.course.courseformatoptions?.coursedisplay) === 1;

    return (
      (!isOnePageEach && this.sections.find(({ id }) => id === ALL_SECTIONS_ID)) ||
      listed.find(({ hasContent }) => hasContent) ||
      listed[0]
    );
  }

  private scrollToModule(): void {
    const selector = `#core-course-module-${Number(this.moduleId)}`;
    // The rows above take their real heights when they come into view, which moves the one that is looked for.
    [50, 300, 700].forEach((delay) =>
      setTimeout(() => this.element.querySelector(selector)?.scrollIntoView({ block: 'center' }), delay),
    );
  }

  private modulesOf(section: CoreCourseSectionRecord) {
    return section.id === ALL_SECTIONS_ID ? this.realSections.flatMap(({ modules }) => modules) : section.modules;
  }

  private updateProgress(): void {
    const { complete, total } = countCompletion(this.selectedSection && this.modulesOf(this.selectedSection));
    const isTracked = total > 0 && this.course.completionusertracked !== false;
    this.progress = isTracked ? (complete / total) * 100 : undefined;
    this.progressText = isTracked ? this.translate.instant('core.course.sectionprogress', { complete, total }) : '';
  }

  private async loadStatus(): Promise<void> {
    if (!this.downloadEnabled || this.destroyed) {
      return;
    }
    const { sections, course } = this;
    try {
      await Promise.all(
        sections.map((section) => this.helper.loadSectionStatus(section, this.modulesOf(section), course.id)),
      );
      await this.loadDownloadedSize();
    } catch {
      // The controls then offer the download, which tells what is wrong.
      sections.forEach((section) => (section.isCalculating = false));
    }
  }

  private async loadDownloadedSize(): Promise<void> {
    const section = this.selectedSection;
    if (section && this.downloadEnabled) {
      const modules = this.modulesOf(section);
      const [size, { stored }] = await Promise.all([
        this.prefetchDelegate.getModulesDownloadedSize(modules, this.course.id).catch(() => 0),
        this.prefetchDelegate.getModulesStatus(modules, this.course.id).catch(() => ({ stored: 0 })),
      ]);
      this.downloadedSize = size ? this.textUtils.bytesToSize(size) : '';
      this.isStored = !!size || !!stored;
    }
  }
}
