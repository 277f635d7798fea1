import { CoreQuestionComponent } from './question/question';
import { CoreQuestionTextComponent } from './text/text';

/** What pages and types of questions show questions with. */
export const CoreQuestionComponentsModule = [CoreQuestionComponent, CoreQuestionTextComponent] as const;
