import { Component, Input, type OnDestroy, type OnInit, inject } from '@angular/core';
import { FormControl, type FormGroup } from '@angular/forms';

import {
  type CoreSitePluginsHandlerRecord,
  type CoreSitePluginsRegister,
  servedBy,
} from '@core/siteplugins/classes/handler';
import { CoreSitePluginsTemplateComponent } from '@core/siteplugins/components/template/template';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModQuizAccessRuleDelegate } from '../providers/access-rules-delegate';
import type { AddonModQuizAttemptRecord, AddonModQuizRecord } from '../server';

/** Stands in the form, and keeps it from being sent, for as long as the fields of the rule are not there. */
const MISSING = 'missingrule';

/** What a rule that a plugin brings wants to know before an attempt. */
@Component({
  selector: 'core-site-plugins-quiz-access-rule',
  imports: [CoreSitePluginsTemplateComponent],
  template: `<core-site-plugins-template
    [handler]="handler"
    [data]="data"
    (created)="form.removeControl(missing)"
    (failed)="holdBack()"
  />`,
})
export class CoreSitePluginsQuizAccessRuleComponent implements OnInit, OnDestroy {
  @Input() rule!: string;
  @Input() quiz!: AddonModQuizRecord;
  @Input() attempt?: AddonModQuizAttemptRecord;
  @Input() prefetch = false;
  @Input() siteId?: string;
  @Input() form!: FormGroup;

  protected missing = '';
  protected handler?: string;
  protected data: Record<string, unknown> = {};

  private readonly delegate = inject(AddonModQuizAccessRuleDelegate);
  private readonly translate = inject(CoreTranslateProvider);

  ngOnInit(): void {
    const { rule, quiz, attempt, prefetch, siteId, form } = this;
    this.missing = `${MISSING}_${rule}`;
    this.holdBack();
    this.handler = this.delegate.getEnabledHandler(rule)?.name;
    this.data = { rule, quiz, attempt, prefetch, siteId, form };
  }

  ngOnDestroy(): void {
    this.form.removeControl(this.missing);
  }

  protected holdBack(): void {
    const message = this.translate.instant('addon.mod_quiz.rulenotshown');
    this.form.setControl(this.missing, new FormControl('', () => ({ message })));
  }
}

/** A rule with a template asks something before each attempt; one without is none of the user's business. */
export function registerQuizAccessRuleHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  const hasTemplate = !!record.initResult.templates?.length;
  register('AddonModQuizAccessRuleDelegate', {
    name: record.name,
    ruleName: servedBy(record),
    isPreflightCheckRequired: () => hasTemplate,
    getPreflightComponent: () => (hasTemplate ? CoreSitePluginsQuizAccessRuleComponent : undefined),
  });
}
