import { Component, ElementRef, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { isWaiting } from '@providers/offline/item';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModChoiceProvider } from '../../providers/choice';
import { type AddonModChoiceAnswer, AddonModChoiceOfflineProvider } from '../../providers/offline';
import { AddonModChoiceSyncProvider } from '../../providers/sync';
import type {
  AddonModChoiceOptionRecord,
  AddonModChoiceRecord,
  AddonModChoiceResponseRecord,
  AddonModChoiceResultRecord,
} from '../../server';

type ShownOption = AddonModChoiceOptionRecord & { disabled: boolean };
interface Content {
  choice: AddonModChoiceRecord;
  items: CoreOfflineItem<AddonModChoiceAnswer>[];
}

type ShownResult = AddonModChoiceResultRecord & { percentageamountfixed: string };

/** The options of a choice, to be chosen from, and how the answers are spread. */
@Component({
  selector: 'addon-mod-choice-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CoreOfflineItemComponent,
    CorePipesModule,
    CoreUserComponentsModule,
    FormsModule,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModChoiceIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModChoiceRecord> {
  readonly component = AddonModChoiceProvider.COMPONENT;

  choice?: AddonModChoiceRecord;
  options: ShownOption[] = [];
  /** Where only one option may be chosen. */
  selectedOption: { id: number } = { id: 0 };
  /** What the user has chosen, once the choice is closed. */
  selection: string[] = [];
  choiceNotOpenYet = false;
  openTimeReadable = '';
  closeTimeReadable = '';
  publishInfo = '';
  canEdit = false;
  canDelete = false;
  canSeeResults = false;
  results: ShownResult[] = [];
  hasAnswers = false;
  data: number[] = [];
  labels: string[] = [];
  /** Answers that the site did not take. */
  refused: CoreOfflineItem<AddonModChoiceAnswer>[] = [];
  isSaving = false;

  protected override readonly sync = inject(AddonModChoiceSyncProvider);
  private readonly announcer = inject(CoreAnnouncer);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly choices = inject(AddonModChoiceProvider);
  private readonly offline = inject(AddonModChoiceOfflineProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private waiting?: CoreOfflineItem<AddonModChoiceAnswer>;
  /** What the site or the device knows as the user's answer. */
  private saved = '';

  readonly content = new CoreLoader<Content, unknown, AddonModChoiceRecord>({
    fetch: ({ siteId, preSets }) => this.choices.getChoice(this.module.id, siteId, preSets),
    addOwnWork: async (choice, { getItems }) => {
      const items = await getItems(this.offline, this.module.id);

      return { choice: items.find(({ isTaken }) => isTaken)?.answer ?? choice, items };
    },
    invalidate: (siteId) => this.choices.invalidateChoice(this.module.id, siteId),
    onShown: ({ choice, items }) => this.show(choice, items),
    changesAt: ({ choice }) => [choice.timeopen, choice.timeclose],
    // What wasn't saved in time counts no more.
    isEdited: () => !this.isSaving && this.canEdit && !this.choiceClosed && this.describeSelection() !== this.saved,
    errorMessage: 'core.course.erroropenmodule',
  });

  get choiceClosed(): boolean {
    const { timeclose = 0 } = this.choice ?? {};

    return !!timeclose && timeclose <= this.timeUtils.timestamp();
  }

  /** The user has chosen something else than what counts already. */
  canSave(): boolean {
    const selection = this.describeSelection();

    return !this.isSaving && selection !== this.saved && selection !== '';
  }

  async save(): Promise<void> {
    const chosen = this.options.filter((option) => this.isChosen(option));
    await this.send(
      chosen,
      this.choice!.allowupdate ? undefined : this.translate.instant('addon.mod_choice.confirmonce'),
    );
  }

  async delete(): Promise<void> {
    await this.send([], this.translate.instant('addon.mod_choice.confirmremove'));
  }

  protected override getSyncId = (): number => this.module.id;

  protected readonly idOf = ({ userid }: AddonModChoiceResponseRecord): number => userid;

  private async send(chosen: AddonModChoiceOptionRecord[], question?: string): Promise<void> {
    const { choice, waiting } = this;
    const work = {
      cmid: this.module.id,
      options: chosen.map(({ id }) => id),
      texts: chosen.map(({ text }) => text),
      name: choice!.name,
    };
    // What waits knows already which answer of the site it replaces.
    const start = waiting
      ? { localId: waiting.localId }
      : { base: { work: { ...work, options: choice!.options.filter(({ checked }) => checked).map(({ id }) => id) } } };
    try {
      if (question) {
        await this.domUtils.showConfirm(question);
      }
      this.isSaving = true;
      await this.offline.save(work, start, this.siteId);
    } catch (error) {
      this.domUtils.showErrorModal(error);
    } finally {
      // The site may have refused it, so what counts there is shown again.
      await this.content.showOwnWork();
      this.isSaving = false;
      if (!this.canSave()) {
        // The button stays blocked until something else is chosen.
        const find = (selector: string): HTMLElement | null => this.element.querySelector(selector);
        void this.announcer.moveFocusTo(() => find('input:checked:enabled') ?? find('h2') ?? find('fieldset'));
      }
    }
  }

  private isChosen({ id, checked }: AddonModChoiceOptionRecord): boolean {
    return this.choice!.allowmultiple ? checked : this.selectedOption.id === id;
  }

  private describeSelection(): string {
    return this.options
      .filter((option) => this.isChosen(option))
      .map(({ id }) => id)
      .join(' ');
  }

  private show(choice: AddonModChoiceRecord, items: CoreOfflineItem<AddonModChoiceAnswer>[]): void {
    const { timeopen, timeclose, options, showresults } = choice;
    const now = this.timeUtils.timestamp();
    const waiting = items.find(isWaiting);
    const isChosen = ({ id, checked }: AddonModChoiceOptionRecord): boolean =>
      waiting?.work.options.includes(id) ?? checked;
    const hasAnswer = options.some(isChosen);

    this.choice = choice;
    this.waiting = waiting;
    this.refused = items.filter(({ isRefused }) => isRefused);
    this.choiceNotOpenYet = timeopen > now;
    this.openTimeReadable = this.timeUtils.formatDate(timeopen * 1000);
    this.closeTimeReadable = this.timeUtils.formatDate(timeclose * 1000);
    this.canEdit =
      choice.mayanswer && !this.choiceNotOpenYet && !this.choiceClosed && (choice.allowupdate || !hasAnswer);
    this.canDelete = this.canEdit && choice.allowupdate && hasAnswer;
    this.publishInfo = `addon.mod_choice.seen${showresults}${choice.publish || showresults === 'never' ? '' : 'anonymous'}`;

    // What is closed says in one line what the user has chosen.
    this.selection = options.filter(isChosen).map(({ text }) => text);
    this.options = this.choiceClosed
      ? []
      : options.map((option) => ({
          ...option,
          checked: isChosen(option),
          // A place that the user has is there to be kept.
          disabled: this.isFull(option) && !option.checked,
        }));
    this.selectedOption = { id: options.find(isChosen)?.id ?? 0 };
    this.saved = this.describeSelection();

    this.canSeeResults = !!choice.results;
    this.results = (choice.results ?? []).map((result) => ({
      ...result,
      percentageamountfixed: String(Math.round(result.percentageamount)),
    }));
    this.hasAnswers = this.results.some(({ numberofuser }) => numberofuser > 0);
    this.data = this.results.map(({ numberofuser }) => numberofuser);
    this.labels = this.results.map(({ text, numberofuser }) => `${text} (${numberofuser})`);
    this.dataRetrieved.emit(choice);
  }

  protected isFull({ countanswers, maxanswers }: AddonModChoiceOptionRecord): boolean {
    return this.choice!.limitanswers && countanswers >= maxanswers;
  }
}
