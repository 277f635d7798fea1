import { Injectable, type Injector } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import { accessRuleHandlers } from '../accessrules/handlers';
import type { AddonModQuizAttemptRecord, AddonModQuizPreflightData, AddonModQuizRecord } from '../server';

/** What a rule is asked about. Without an attempt a new one is to be started. */
type Occasion = [quiz: AddonModQuizRecord, attempt: AddonModQuizAttemptRecord | undefined];
type Notice = [
  quiz: AddonModQuizRecord,
  attempt: AddonModQuizAttemptRecord | undefined,
  preflightData: AddonModQuizPreflightData,
  prefetch: boolean,
  siteId: string,
];

/** A rule that says whether and how a quiz may be attempted. */
export interface AddonModQuizAccessRuleHandler extends CoreDelegateHandler {
  /** The whole component name of the rule on the server. */
  ruleName: string;
  /** Whether the user has to fill in something first. `prefetch`: before the quiz is downloaded. */
  isPreflightCheckRequired?(...args: [...Occasion, prefetch: boolean, siteId: string]): boolean | Promise<boolean>;
  /** Adds what needs no answer of the user. */
  getFixedPreflightData?(
    quiz: AddonModQuizRecord,
    preflightData: AddonModQuizPreflightData,
    attempt: AddonModQuizAttemptRecord | undefined,
    prefetch: boolean,
    siteId: string,
  ): void | Promise<void>;
  /** What the user fills in. The component adds its controls to the form that it is given. */
  getPreflightComponent?(injector: Injector): unknown;
  notifyPreflightCheckPassed?(...args: Notice): void | Promise<void>;
  notifyPreflightCheckFailed?(...args: Notice): void | Promise<void>;
  /** Times in seconds. */
  shouldShowTimeLeft?(attempt: AddonModQuizAttemptRecord, endTime: number, timeNow: number): boolean;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    AddonModQuizAccessRuleDelegate: AddonModQuizAccessRuleHandler;
  }
}

/** Knows the access rules of quizzes. Rules that nobody serves are passed over, but for `getUnsupportedRules`. */
@Injectable({ providedIn: 'root' })
export class AddonModQuizAccessRuleDelegate extends CoreDelegate<AddonModQuizAccessRuleHandler> {
  protected override readonly handlerKey = 'ruleName';

  constructor() {
    super('AddonModQuizAccessRuleDelegate');
    accessRuleHandlers().forEach((handler) => this.registerHandler(handler));
  }

  async getUnsupportedRules(rules: string[]): Promise<string[]> {
    await this.handlersLoaded();

    return rules.filter((rule) => !this.getEnabledHandler(rule));
  }

  /** The rules that want to hear something of the user first. */
  async getRulesToCheck(rules: string[], ...args: [...Occasion, prefetch: boolean, siteId: string]): Promise<string[]> {
    const answers = await this.ask(rules, (handler) => handler.isPreflightCheckRequired?.(...args));

    return rules.filter((_, index) => answers[index]);
  }

  async isPreflightCheckRequired(
    rules: string[],
    ...args: [...Occasion, prefetch: boolean, siteId: string]
  ): Promise<boolean> {
    return (await this.getRulesToCheck(rules, ...args)).length > 0;
  }

  async getFixedPreflightData(
    rules: string[],
    ...args: Parameters<NonNullable<AddonModQuizAccessRuleHandler['getFixedPreflightData']>>
  ): Promise<void> {
    await this.ask(rules, (handler) => handler.getFixedPreflightData?.(...args));
  }

  async getPreflightComponent(rule: string, injector: Injector): Promise<unknown> {
    await this.handlersLoaded();

    return this.getEnabledHandler(rule)?.getPreflightComponent?.(injector);
  }

  async notifyPreflightCheckPassed(rules: string[], ...args: Notice): Promise<void> {
    await this.ask(rules, (handler) => handler.notifyPreflightCheckPassed?.(...args));
  }

  async notifyPreflightCheckFailed(rules: string[], ...args: Notice): Promise<void> {
    await this.ask(rules, (handler) => handler.notifyPreflightCheckFailed?.(...args));
  }

  shouldShowTimeLeft(rules: string[], attempt: AddonModQuizAttemptRecord, endTime: number, timeNow: number): boolean {
    return rules.some((rule) => this.getEnabledHandler(rule)?.shouldShowTimeLeft?.(attempt, endTime, timeNow));
  }

  private async ask<T>(rules: string[], question: (handler: AddonModQuizAccessRuleHandler) => T): Promise<unknown[]> {
    await this.handlersLoaded();

    return Promise.all(
      rules.map((rule) => {
        const handler = this.getEnabledHandler(rule);

        return handler && question(handler);
      }),
    );
  }
}
