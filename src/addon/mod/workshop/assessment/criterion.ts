import { ChangeDetectionStrategy, Component, Input, type OnChanges, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { AddonWorkshopAssessmentStrategyValues } from '../providers/strategy-delegate';
import type { AddonModWorkshopCriterionRecord } from '../server';

export type AddonModWorkshopStrategyKind = 'accumulative' | 'comments' | 'numerrors' | 'rubric';

let lastId = 0;

/**
 * One criterion of an assessment, to be answered or read. A form may have many of them with a hundred grades each, so
 * each is only looked at when something of its own changes.
 */
@Component({
  selector: 'addon-mod-workshop-criterion',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'criterion.html',
  styleUrl: '../workshop.scss',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AddonModWorkshopCriterionComponent implements OnChanges {
  @Input({ required: true }) kind!: AddonModWorkshopStrategyKind;
  @Input({ required: true }) criterion!: AddonModWorkshopCriterionRecord;
  @Input({ required: true }) position!: number;
  /** Changed in place. */
  @Input() values: AddonWorkshopAssessmentStrategyValues = {};
  @Input() error = '';
  @Input() edit = false;
  @Input() moduleId!: number;
  @Input() courseId!: number;

  protected readonly id = `addon-mod_workshop-criterion-${++lastId}`;
  /** The comment is markup for the site, and none for its writer. */
  protected typed = '';
  private readonly textUtils = inject(CoreTextUtilsProvider);

  protected get answers(): { value: number; text?: string }[] {
    return [
      { value: -1, text: this.criterion.grade0 },
      { value: 1, text: this.criterion.grade1 },
    ];
  }

  ngOnChanges(): void {
    const comment = String(this.values['peercomment'] ?? '');
    if (this.textUtils.typedToHtml(this.typed) !== comment) {
      this.typed = this.textUtils.htmlToTyped(comment);
    }
  }

  protected isChosen(value: number | string, answer = 'grade'): boolean {
    return String(value) === String(this.values[answer] ?? '');
  }

  protected chooseGrade({ target }: Event): void {
    const { selectedIndex } = target as HTMLSelectElement;
    // The first one stands for none.
    this.values['grade'] = this.criterion.grades![selectedIndex - 1]?.value ?? '';
  }

  protected write({ target }: Event): void {
    this.typed = (target as HTMLTextAreaElement).value;
    this.values['peercomment'] = this.textUtils.typedToHtml(this.typed);
  }
}
