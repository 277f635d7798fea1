/*
 * Registers plugins' question types and question behaviours with their delegates, each under the
 * name of the component it serves. Their components are imported only when a question needs them.
 */
import { type CoreSitePluginsHandlerRecord, type CoreSitePluginsRegister, servedBy } from './handler';

/** A type of question. */
export function registerQuestionHandler(record: CoreSitePluginsHandlerRecord, register: CoreSitePluginsRegister): void {
  // No prefix is passed, so the type keeps the component's full name, unlike the behaviour below.
  register('CoreQuestionDelegate', {
    name: record.name,
    type: servedBy(record),
    getComponent: () => import('../components/question/question').then((m) => m.CoreSitePluginsQuestionComponent),
  });
}

/** A way of answering questions and marking them. */
export function registerQuestionBehaviourHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  register('CoreQuestionBehaviourDelegate', {
    name: record.name,
    type: servedBy(record, 'qbehaviour_'),
    // Looks at the templates on each call, not at registration. With none, the empty list means
    // that the behaviour adds no component to the question.
    getQuestionComponents: async () =>
      record.initResult.templates?.length
        ? [
            await import('../components/question-behaviour/question-behaviour').then(
              (m) => m.CoreSitePluginsQuestionBehaviourComponent,
            ),
          ]
        : [],
  });
}
