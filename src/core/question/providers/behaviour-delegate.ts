import { Injectable, type Injector } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import type { CoreQuestionRecord } from '../server';

/** What a behaviour, the way in which questions are answered and marked, adds to a question. */
export interface CoreQuestionBehaviourHandler extends CoreDelegateHandler {
  /** Without "qbehaviour_". */
  type: string;
  /** The components that stand below the question. It may write into the question what they show. */
  getQuestionComponents?(injector: Injector, question: CoreQuestionRecord): unknown[] | Promise<unknown[]>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreQuestionBehaviourDelegate: CoreQuestionBehaviourHandler;
  }
}

/** Knows the behaviours that the application can deal with. */
@Injectable({ providedIn: 'root' })
export class CoreQuestionBehaviourDelegate extends CoreDelegate<CoreQuestionBehaviourHandler> {
  protected override readonly handlerKey = 'type';

  constructor() {
    super('CoreQuestionBehaviourDelegate');
  }

  async getBehaviourComponents(
    injector: Injector,
    question: CoreQuestionRecord,
    behaviour: string,
  ): Promise<unknown[]> {
    await this.handlersLoaded();

    return (await this.getEnabledHandler(behaviour)?.getQuestionComponents?.(injector, question)) ?? [];
  }

  supportsBehaviour(behaviour: string): boolean {
    return !!this.getEnabledHandler(behaviour);
  }
}
