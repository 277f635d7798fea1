import { Component, Directive, Input } from '@angular/core';

import type { AddonWorkshopAssessmentStrategyData } from '../providers/strategy-delegate';
import type { AddonModWorkshopCriterionRecord } from '../server';
import { AddonModWorkshopCriterionComponent, type AddonModWorkshopStrategyKind } from './criterion';
import { shownCriteria } from './handlers';

const IMPORTS = [AddonModWorkshopCriterionComponent];
const TEMPLATE = `@for (criterion of criteria; track $index) {
  <addon-mod-workshop-criterion
    [kind]="kind"
    [criterion]="criterion"
    [position]="$index"
    [values]="selectedValues[$index]"
    [error]="errorOf($index)"
    [edit]="edit"
    [moduleId]="moduleId"
    [courseId]="courseId"
  />
}`;

/** The forms differ only in what a criterion asks. */
@Directive()
abstract class StrategyForm implements Omit<AddonWorkshopAssessmentStrategyData, 'workshopId' | 'strategy'> {
  @Input() assessment!: AddonWorkshopAssessmentStrategyData['assessment'];
  @Input() selectedValues: AddonWorkshopAssessmentStrategyData['selectedValues'] = [];
  @Input() fieldErrors: AddonWorkshopAssessmentStrategyData['fieldErrors'] = {};
  @Input() edit = false;
  @Input() moduleId!: number;
  @Input() courseId!: number;

  abstract readonly kind: AddonModWorkshopStrategyKind;
  /** What is wrong stands at the answer that nobody may leave out. */
  protected readonly required: string = 'grade';

  protected get criteria(): AddonModWorkshopCriterionRecord[] {
    return shownCriteria(this.assessment.form);
  }

  protected errorOf(index: number): string {
    return (this.edit && this.fieldErrors[`${this.required}_${index}`]) || '';
  }
}

/** A grade and a comment for each criterion. */
@Component({ selector: 'addon-mod-workshop-assessment-strategy-accumulative', imports: IMPORTS, template: TEMPLATE })
export class AddonModWorkshopAssessmentStrategyAccumulativeComponent extends StrategyForm {
  readonly kind = 'accumulative';
}

/** A comment on each criterion. */
@Component({ selector: 'addon-mod-workshop-assessment-strategy-comments', imports: IMPORTS, template: TEMPLATE })
export class AddonModWorkshopAssessmentStrategyCommentsComponent extends StrategyForm {
  readonly kind = 'comments';
  protected override readonly required = 'peercomment';
}

/** One of two answers to each criterion, and a comment. */
@Component({ selector: 'addon-mod-workshop-assessment-strategy-numerrors', imports: IMPORTS, template: TEMPLATE })
export class AddonModWorkshopAssessmentStrategyNumErrorsComponent extends StrategyForm {
  readonly kind = 'numerrors';
}

/** A level for each criterion. */
@Component({ selector: 'addon-mod-workshop-assessment-strategy-rubric', imports: IMPORTS, template: TEMPLATE })
export class AddonModWorkshopAssessmentStrategyRubricComponent extends StrategyForm {
  readonly kind = 'rubric';
  protected override readonly required = 'chosenlevelid';
}
