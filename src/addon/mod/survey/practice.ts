import { type PracticePlace, type PracticeContext, PracticeError, definePractice, enterModule } from '@site/practice';

import type { AddonModSurveyAnswers, AddonModSurveyQuestion, AddonModSurveyRecord } from './server';

interface PracticeSurvey {
  questions: AddonModSurveyQuestion[];
  /** By the id of the user. */
  answers: Map<number, AddonModSurveyAnswers>;
}

const SCALE = ['Almost never', 'Seldom', 'Sometimes', 'Often', 'Almost always'];

function category(id: number, text: string, intro: string, texts: string[], options = SCALE): AddonModSurveyQuestion {
  return {
    id,
    name: `q${id}`,
    text,
    intro,
    type: 1,
    required: false,
    options,
    questions: texts.map((part, index) => ({
      id: id + index + 1,
      name: `q${id + index + 1}`,
      text: part,
      required: true,
    })),
  };
}

function single(
  id: number,
  text: string,
  type: number,
  required = false,
  options: string[] = [],
): AddonModSurveyQuestion {
  return { id, name: `q${id}`, text, type, required, options, questions: [] };
}

function recordOf({ module }: PracticePlace, { user }: PracticeContext): AddonModSurveyRecord {
  const { questions, answers } = module.data as PracticeSurvey;

  return { id: module.instance, name: module.name, surveydone: answers.has(user.id), questions };
}

export default definePractice({
  rights: { 'survey:participate': ['student', 'assistant', 'teacher'] },

  functions: {
    mod_survey_get_survey: ({ cmid }, context) => recordOf(enterModule(cmid, context), context),

    mod_survey_submit_answers: ({ cmid, answers }, context) => {
      const { module } = enterModule(cmid, context, 'survey:participate');
      const survey = module.data as PracticeSurvey;
      if (survey.answers.has(context.user.id)) {
        throw new PracticeError(
          'alreadysubmitted',
          'You have answered this survey already, perhaps on another device.',
        );
      }

      for (const { name, text, type, required, options, questions } of survey.questions) {
        for (const part of questions.length ? questions : [{ name, text, required }]) {
          const answer = answers[part.name];
          const isEmpty = answer === undefined || String(answer).trim() === '';
          const first = questions.length ? 1 : 0;
          const isOption =
            Number.isInteger(answer) && Number(answer) >= first && Number(answer) < options.length + first;
          if (isEmpty ? part.required : type > 0 && !isOption) {
            throw new PracticeError('invalidanswer', `An answer is missing: "${part.text}"`, true, {
              fields: { [part.name]: 'Please choose an answer.' },
            });
          }
        }
      }
      survey.answers.set(context.user.id, answers);
      if (module.completion === 2) {
        context.world.setCompletion(context.user.id, module.id, 1);
      }

      return null;
    },
  },

  content(world) {
    const { id } = world.addCourse({ fullname: 'Halfway through' });
    const add = (name: string, description: string, questions: AddonModSurveyQuestion[]): void => {
      const data: PracticeSurvey = { questions, answers: new Map() };
      world.addModule(id, 1, { modname: 'survey', name, description, completion: 2, data });
    };
    add('How is this course for you?', '<p>Your answers help us to make the second half better.</p>', [
      category(10, 'Relevance', 'In this course …', [
        'we talk about things that interest me.',
        'what I learn is important for my work.',
        'I learn how to improve what I do.',
      ]),
      category(20, 'Working with others', 'In this course …', [
        'I explain my ideas to other students.',
        'others ask me to explain my ideas.',
      ]),
      single(30, 'How long did this take you?', 1, true, ['Less than a minute', '1 to 2 minutes', 'Longer']),
      single(40, 'Thank you for reading so far.', -1),
      single(50, 'What else would you like to tell us?', 0),
    ]);
    add('كيف تجد هذا المقرر؟', '', [
      category(
        10,
        'الأهمية',
        'في هذا المقرر …',
        ['أتعلّم أشياء تهمّني.', 'أستطيع أن أسأل.'],
        ['نادرًا', 'أحيانًا', 'غالبًا'],
      ),
    ]);
  },
});
