import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  type DoCheck,
  ElementRef,
  EventEmitter,
  Injector,
  Input,
  type OnChanges,
  type OnInit,
  Output,
  forwardRef,
  inject,
} from '@angular/core';
import { FormsModule } from '@angular/forms';

import { isSame } from '@classes/versions';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CORE_FORM_AROUND, type CoreFormAround } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { isWaiting } from '@providers/offline/item';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { isEmptyMarkup } from '@providers/utils/html';

import { answersOf } from '../../classes/answers';
import { AddonModWorkshopHelperProvider } from '../../providers/helper';
import {
  type AddonModWorkshopAssessmentWork,
  type AddonModWorkshopItem,
  AddonModWorkshopOfflineProvider,
  isAssessment,
} from '../../providers/offline';
import {
  AddonWorkshopAssessmentStrategyDelegate,
  type AddonWorkshopAssessmentStrategyData,
  type AddonWorkshopAssessmentStrategyErrors,
  type AddonWorkshopAssessmentStrategyHandler,
  type AddonWorkshopAssessmentStrategyValues,
} from '../../providers/strategy-delegate';
import { AddonModWorkshopProvider } from '../../providers/workshop';
import type {
  AddonModWorkshopAccessRecord,
  AddonModWorkshopWholeAssessment,
  AddonModWorkshopRecord,
} from '../../server';

interface Content {
  assessment: AddonModWorkshopWholeAssessment;
  /** Nothing where the strategy isn't known here. */
  handler?: AddonWorkshopAssessmentStrategyHandler;
  componentClass?: unknown;
  originalValues: AddonWorkshopAssessmentStrategyValues[];
  /** What waits to be sent. */
  unsent?: AddonModWorkshopItem<AddonModWorkshopAssessmentWork>;
}

/** The strategy has to look at the answers before they are saved, and may take its time. */
class AssessmentForm extends CoreForm<AddonModWorkshopAssessmentWork, AddonModWorkshopWholeAssessment> {
  prepare: () => Promise<boolean> = async () => false;

  override async save(): Promise<boolean> {
    return (await this.prepare()) && super.save();
  }
}

/** An assessment of somebody's work, to be written or read. What it asks comes from the workshop's grading strategy. */
@Component({
  selector: 'addon-mod-workshop-assessment-strategy',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, FormsModule, NgTemplateOutlet],
  templateUrl: 'assessment-strategy.html',
  styleUrl: '../../workshop.scss',
  // The fields stand in a template outside of the form, and find only this component around them.
  providers: [
    { provide: CORE_FORM_AROUND, useExisting: forwardRef(() => AddonModWorkshopAssessmentStrategyComponent) },
  ],
})
export class AddonModWorkshopAssessmentStrategyComponent implements CoreFormAround, DoCheck, OnChanges, OnInit {
  @Input({ required: true }) workshop!: AddonModWorkshopRecord;
  @Input({ required: true }) access!: AddonModWorkshopAccessRecord;
  @Input({ required: true }) assessmentId!: number;
  /** Whoever has written it, or is to. */
  @Input() userId?: number;
  @Input({ required: true }) strategy!: string;
  @Input() edit = false;
  /** Ready text of a button below the form. Without it the screen has one of its own. */
  @Input() saveText?: string;
  /** The assessment is stored, and the site has it or will get it. */
  @Output() readonly saved = new EventEmitter<void>();

  readonly component = AddonModWorkshopProvider.COMPONENT;
  readonly takesFilesOffline = true;
  data?: AddonWorkshopAssessmentStrategyData;
  fieldErrors: AddonWorkshopAssessmentStrategyErrors = {};

  private readonly announcer = inject(CoreAnnouncer);
  private readonly delegate = inject(AddonWorkshopAssessmentStrategyDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly offline = inject(AddonModWorkshopOfflineProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);
  readonly weights = inject(AddonModWorkshopHelperProvider).weights;
  /** Those whose answers the strategy's component has. */
  private shownValues?: AddonModWorkshopAssessmentWork['values'];

  readonly form = new AssessmentForm({
    offline: this.offline,
    saved: () => this.saved.emit(),
    describe: (path, theirs) => this.describeChoice(path, theirs),
  });

  readonly content: CoreLoader<Content, unknown, AddonModWorkshopWholeAssessment> = new CoreLoader<
    Content,
    unknown,
    AddonModWorkshopWholeAssessment
  >({
    fetch: async ({ siteId, preSets }) => {
      const [assessment] = await Promise.all([
        this.workshops.getAssessment(this.assessmentId, siteId, preSets),
        this.delegate.handlersLoaded(),
      ]);

      return assessment;
    },
    addOwnWork: async (answer, { getItems }) => {
      // In the form stands what its user makes of it.
      const items = this.edit
        ? []
        : (await getItems(this.offline, this.workshop.id))
            .filter(isAssessment)
            .filter(({ work }) => work.assessmentid === this.assessmentId);
      const assessment = items.find(({ isTaken }) => isTaken)?.answer ?? answer;
      const handler = this.delegate.getHandlerForStrategy(this.strategy);

      return {
        assessment,
        handler,
        componentClass: this.content.value?.componentClass ?? (await handler?.getComponent(this.injector)),
        originalValues: (await handler?.getOriginalValues(assessment.form, this.workshop.id)) ?? [],
        unsent: items.find(isWaiting),
      };
    },
    onShown: (content) => this.show(content),
    reloadOn: [AddonModWorkshopProvider.ASSESSMENT_INVALIDATED],
    hasUnsaved: () => this.form.isInUse,
    errorMessage: 'addon.mod_workshop.errorassessment',
  });

  get isLocked(): boolean {
    return this.form.isLocked;
  }

  originOf: CoreFormAround['originOf'] = (file) => this.form.originOf(file);

  /** What was written before the phase has ended stays in its form, locked. */
  get isForm(): boolean {
    return this.edit || this.form.isLocked;
  }

  get notSupported(): boolean {
    return !!this.content.value && !this.content.value.handler;
  }

  get overallFeedkback(): boolean {
    return this.workshop.overallfeedback !== 'no';
  }

  get overallFeedkbackRequired(): boolean {
    return this.workshop.overallfeedback === 'required';
  }

  /** What can't be shown can't be saved over. */
  get canSave(): boolean {
    return this.edit && this.form.isOpen && !!this.data && !this.notSupported;
  }

  /** Some strategies write into the answers by themselves, which counts as no change. */
  get hasChanged(): boolean {
    const { handler, originalValues = [] } = this.content.value ?? {};
    const { isChanged, isRecovered, value, files } = this.form;
    const { feedbackauthor = '', weight = 1, feedbackattachmentfiles = [] } = this.data?.assessment ?? {};

    return (
      isChanged &&
      (isRecovered ||
        !!handler?.hasDataChanged(originalValues, this.data!.selectedValues) ||
        (value.feedbackauthor ?? feedbackauthor) !== feedbackauthor ||
        (value.weight ?? Number(weight)) !== Number(weight) ||
        files.length !== feedbackattachmentfiles.length)
    );
  }

  ngOnInit(): void {
    this.form.prepare = () => this.prepare();
    void this.content.load();
  }

  ngOnChanges(): void {
    const { data, edit, content } = this;
    // Its phase may have begun or ended meanwhile: what can't be saved can't be changed.
    if (data && (data.edit !== edit || this.form.isLocked) && (edit || !this.form.lockOrEnd())) {
      if (content.value) {
        this.show(content.value);
      }
      void content.load();
    }
  }

  ngDoCheck(): void {
    const { values } = this.form.value;
    const { originalValues } = this.content.value ?? {};
    if (this.isForm && this.data && originalValues && values !== this.shownValues) {
      this.shownValues = values;
      // The strategy's component writes into the form's own records.
      const selectedValues = originalValues.map((original, index) => (values[index] ??= structuredClone(original)));
      this.data = { ...this.data, selectedValues };
    }
  }

  /** @returns False when something is missing, which the form shows then, or when it could not be stored. */
  saveAssessment(): Promise<boolean> {
    return this.form.save();
  }

  private show({ assessment, originalValues, unsent }: Content): void {
    const { workshop, access, strategy, edit } = this;
    const files = assessment.feedbackattachmentfiles ?? [];
    // A locked form goes on showing what was written in it.
    this.shownValues = undefined;
    this.data = {
      workshopId: workshop.id,
      assessment: edit || !unsent ? assessment : withWork(assessment, unsent),
      edit: this.isForm,
      selectedValues: structuredClone(
        edit || !unsent
          ? originalValues
          : originalValues.map((original, index) => unsent.work.values[index] ?? original),
      ),
      fieldErrors: this.fieldErrors,
      strategy,
      moduleId: workshop.coursemodule,
      courseId: workshop.course,
    };
    if (edit) {
      void this.form.begin({
        value: {
          kind: 'assessment',
          workshopid: workshop.id,
          cmid: workshop.coursemodule,
          title: assessment.submission?.title ?? '',
          assessmentid: this.assessmentId,
          values: { ...originalValues },
          feedbackauthor: this.overallFeedkback ? (assessment.feedbackauthor ?? '') : undefined,
          hasfiles: this.overallFeedkback && workshop.overallfeedbackfiles > 0,
          weight: this.overallFeedkback && access.canallocate ? Number(assessment.weight ?? 1) : undefined,
        },
        files,
        askedAt: this.content.askedAt,
      });
    }
  }

  private async prepare(): Promise<boolean> {
    const { handler, assessment } = this.content.value ?? {};
    if (!handler || !this.canSave) {
      return false;
    }
    const errors: AddonWorkshopAssessmentStrategyErrors = {};
    try {
      const values = answersOf(await handler.prepareAssessmentData(this.data!.selectedValues, assessment!.form));
      if (!isSame(values, this.form.value.values)) {
        this.form.value.values = values;
      }
    } catch (error) {
      if (error instanceof Error) {
        this.domUtils.showErrorModal(error);

        return false;
      }
      Object.assign(errors, error);
    }
    if (this.overallFeedkbackRequired && isEmptyMarkup(this.form.value.feedbackauthor)) {
      errors['feedbackauthor'] = this.translate.instant('addon.mod_workshop.writefeedback');
    }
    this.fieldErrors = errors;
    this.data = { ...this.data!, fieldErrors: errors };
    if (!Object.keys(errors).length) {
      return true;
    }
    void this.announcer.moveFocusTo(
      () =>
        this.element.querySelector<HTMLElement>(
          '[aria-invalid="true"], .core-choices:has(core-input-errors) input, core-input-errors',
        ),
      'center',
    );

    return false;
  }

  /** What somebody has chosen meanwhile, in the words in which it was chosen. */
  private describeChoice(path: string, theirs: unknown): string | undefined {
    const [, index, answer] = /^values\.(\d+)\.(\w+)$/.exec(path) ?? [];
    const criterion = this.data?.assessment.form.fields[Number(index)];
    const isIt = (value: unknown): boolean => String(value) === String(theirs);
    switch (answer) {
      case 'grade':
        return (
          criterion?.grades?.find(({ value }) => isIt(value))?.label ??
          (isIt(-1) ? criterion?.grade0 : criterion?.grade1)
        );
      case 'chosenlevelid':
        return criterion?.fields?.find(({ levelid }) => isIt(levelid))?.definition;
      default:
        return undefined;
    }
  }
}

function withWork(
  assessment: AddonModWorkshopWholeAssessment,
  { work, files }: AddonModWorkshopItem<AddonModWorkshopAssessmentWork>,
): AddonModWorkshopWholeAssessment {
  return {
    ...assessment,
    feedbackauthor: work.feedbackauthor ?? assessment.feedbackauthor,
    feedbackattachmentfiles: work.hasfiles ? files : assessment.feedbackattachmentfiles,
  };
}
