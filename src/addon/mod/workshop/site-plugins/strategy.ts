import { Component, Input, type OnChanges, inject } from '@angular/core';

import { CoreError } from '@classes/errors';

import {
  type CoreSitePluginsHandlerRecord,
  type CoreSitePluginsRegister,
  servedBy,
} from '@core/siteplugins/classes/handler';
import { CoreSitePluginsTemplateComponent } from '@core/siteplugins/components/template/template';
import { CoreTranslateProvider } from '@providers/translate';

import { shownCriteria } from '../assessment/handlers';
import {
  AddonWorkshopAssessmentStrategyDelegate,
  type AddonWorkshopAssessmentStrategyData,
  type AddonWorkshopAssessmentStrategyValues,
} from '../providers/strategy-delegate';

/** Answers whose form is on the screen. Nobody can have given others. */
const shown = new WeakSet<AddonWorkshopAssessmentStrategyValues[]>();

/** The criteria of a strategy that a plugin brings. Its template writes the answers into `selectedValues`. */
@Component({
  selector: 'core-siteplugins-workshop-assessment-strategy',
  imports: [CoreSitePluginsTemplateComponent],
  template: `<core-site-plugins-template
    [handler]="handler"
    [data]="data"
    (created)="setShown(true)"
    (failed)="setShown(false)"
  />`,
})
export class CoreSitePluginsWorkshopAssessmentStrategyComponent
  implements OnChanges, AddonWorkshopAssessmentStrategyData
{
  @Input() workshopId!: number;
  @Input() assessment!: AddonWorkshopAssessmentStrategyData['assessment'];
  @Input() edit = false;
  @Input() selectedValues: AddonWorkshopAssessmentStrategyValues[] = [];
  @Input() fieldErrors: AddonWorkshopAssessmentStrategyData['fieldErrors'] = {};
  @Input() strategy!: string;
  @Input() moduleId!: number;
  @Input() courseId!: number;

  protected handler?: string;
  protected readonly data: Record<string, unknown> = {};
  private isShown = false;

  private readonly delegate = inject(AddonWorkshopAssessmentStrategyDelegate);

  /** The workshop hands over new records of answers. */
  ngOnChanges(): void {
    const { workshopId, assessment, edit, selectedValues, fieldErrors, strategy, moduleId, courseId } = this;
    this.handler = this.delegate.getHandlerForStrategy(strategy)?.name;
    const values = { workshopId, assessment, edit, selectedValues, fieldErrors, strategy, moduleId, courseId };
    Object.assign(this.data, values);
    this.setShown(this.isShown);
  }

  protected setShown(isShown: boolean): void {
    this.isShown = isShown;
    if (isShown) {
      shown.add(this.selectedValues);
    } else {
      shown.delete(this.selectedValues);
    }
  }
}

/** A way to assess the work of others. What stands in an answer is checked by the site alone. */
export function registerWorkshopAssessmentStrategyHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  const translate = inject(CoreTranslateProvider);
  register('AddonWorkshopAssessmentStrategyDelegate', {
    name: record.name,
    strategyName: servedBy(record, 'workshopform_'),
    getComponent: () => CoreSitePluginsWorkshopAssessmentStrategyComponent,
    getOriginalValues: async (form) =>
      shownCriteria(form).map((_, index) =>
        Object.fromEntries(
          Object.entries(form.data ?? {})
            .filter(([name]) => name.endsWith(`_${index}`))
            .map(([name, value]) => [name.slice(0, name.lastIndexOf('_')), value]),
        ),
      ),
    hasDataChanged: (originalValues, currentValues) => JSON.stringify(originalValues) !== JSON.stringify(currentValues),
    prepareAssessmentData: async (currentValues) => {
      if (!shown.has(currentValues)) {
        throw new CoreError(translate.instant('addon.mod_workshop.criterianotshown'));
      }

      return Object.fromEntries(
        currentValues.flatMap((values, index) =>
          Object.entries(values).map(([name, value]) => [`${name}_${index}`, value]),
        ),
      );
    },
  });
}
