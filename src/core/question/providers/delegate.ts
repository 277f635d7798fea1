import { Injectable, type Injector } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import type { CoreQuestionAnswers, CoreQuestionRecord } from '../server';

/** Shows the questions of one type. */
export interface CoreQuestionHandler extends CoreDelegateHandler {
  /** As the server names it, with "qtype_" or without. */
  type: string;
  /** Gives the class of the component (see `CoreQuestionBaseComponent`), or an instance of it. */
  getComponent(injector: Injector, question: CoreQuestionRecord): unknown;
  /** Changes what the fields of a question give into what the server expects. */
  prepareAnswers?(
    question: CoreQuestionRecord,
    answers: CoreQuestionAnswers,
    offline: boolean,
  ): CoreQuestionAnswers | Promise<CoreQuestionAnswers>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreQuestionDelegate: CoreQuestionHandler;
  }
}

const PREFIX = 'qtype_';

/** Knows the types of questions that the application can show. */
@Injectable({ providedIn: 'root' })
export class CoreQuestionDelegate extends CoreDelegate<CoreQuestionHandler> {
  protected override readonly handlerKey = 'type';

  constructor() {
    super('CoreQuestionDelegate');
  }

  /** Nothing when no handler serves the question's type. */
  async getTypeComponent(injector: Injector, question: CoreQuestionRecord): Promise<unknown> {
    await this.handlersLoaded();

    return this.findHandler(question.type)?.getComponent(injector, question);
  }

  getHandlerName(type: string): string | undefined {
    return this.findHandler(type)?.name;
  }

  supportsType(type: string): boolean {
    return !!this.findHandler(type);
  }

  async prepareAnswers(
    question: CoreQuestionRecord,
    answers: CoreQuestionAnswers,
    offline: boolean,
  ): Promise<CoreQuestionAnswers> {
    await this.handlersLoaded();

    return (await this.findHandler(question.type)?.prepareAnswers?.(question, answers, offline)) ?? answers;
  }

  private findHandler(type: string): CoreQuestionHandler | undefined {
    const name = type.replace(PREFIX, '');

    return this.getEnabledHandler(name) ?? this.getEnabledHandler(PREFIX + name);
  }
}
