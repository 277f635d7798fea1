import { CoreQuestionInputComponent } from './input/input';
import { CoreQuestionComponent } from './question/question';
import { CoreQuestionSelectComponent } from './select/select';
import { CoreQuestionTextComponent } from './text/text';

/** What pages and types of questions show questions with. */
export const CoreQuestionComponentsModule = [
  CoreQuestionComponent,
  CoreQuestionInputComponent,
  CoreQuestionSelectComponent,
  CoreQuestionTextComponent,
] as const;
