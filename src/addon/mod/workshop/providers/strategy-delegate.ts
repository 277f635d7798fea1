import { Injectable, type Injector } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import { strategyHandlers } from '../assessment/handlers';
import type { AddonModWorkshopAssessmentFormRecord, AddonModWorkshopWholeAssessment } from '../server';

/** The answers to one criterion. Their names are the strategy's own. */
export type AddonWorkshopAssessmentStrategyValues = Record<string, any>;

/**
 * What is wrong with the answers: ready texts by the name of the answer and the number of the criterion, such as
 * "grade_0".
 */
export type AddonWorkshopAssessmentStrategyErrors = Record<string, string>;

/** What the component of a strategy gets, as inputs of these names. */
export interface AddonWorkshopAssessmentStrategyData {
  workshopId: number;
  /** With its `form`. */
  assessment: AddonModWorkshopWholeAssessment;
  /** The reviewer answers; otherwise the answers are only read. */
  edit: boolean;
  /** One record for each criterion, in the order of `form.fields`. The component writes into them. */
  selectedValues: AddonWorkshopAssessmentStrategyValues[];
  /** Of the last try to save. */
  fieldErrors: AddonWorkshopAssessmentStrategyErrors;
  strategy: string;
  /** Where site texts belong: the id of the course module. */
  moduleId: number;
  courseId: number;
}

/** One way to assess: which criteria there are and how they are answered. Features and plugins of sites add theirs. */
export interface AddonWorkshopAssessmentStrategyHandler extends CoreDelegateHandler {
  /** As the workshop names it. */
  strategyName: string;
  /** Shows the criteria and takes the answers. Its inputs are `AddonWorkshopAssessmentStrategyData`. */
  getComponent(injector: Injector): unknown;
  /** What the reviewer begins with: a record for each criterion, with what `form.data` holds of it. */
  getOriginalValues(
    form: AddonModWorkshopAssessmentFormRecord,
    workshopId: number,
  ): Promise<AddonWorkshopAssessmentStrategyValues[]>;
  hasDataChanged(
    originalValues: AddonWorkshopAssessmentStrategyValues[],
    currentValues: AddonWorkshopAssessmentStrategyValues[],
  ): boolean;
  /** What the site gets, and gives back in `form.data`. Rejects with `AddonWorkshopAssessmentStrategyErrors`. */
  prepareAssessmentData(
    currentValues: AddonWorkshopAssessmentStrategyValues[],
    form: AddonModWorkshopAssessmentFormRecord,
  ): Promise<Record<string, any>>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    AddonWorkshopAssessmentStrategyDelegate: AddonWorkshopAssessmentStrategyHandler;
  }
}

/** Knows the grading strategies. */
@Injectable({ providedIn: 'root' })
export class AddonWorkshopAssessmentStrategyDelegate extends CoreDelegate<AddonWorkshopAssessmentStrategyHandler> {
  protected override readonly handlerKey = 'strategyName';

  constructor() {
    super('AddonWorkshopAssessmentStrategyDelegate');
    strategyHandlers().forEach((handler) => this.registerHandler(handler));
  }

  /** Nothing for a strategy that can't be used on the current site. */
  getHandlerForStrategy(strategy: string): AddonWorkshopAssessmentStrategyHandler | undefined {
    return this.getEnabledHandler(strategy);
  }
}
