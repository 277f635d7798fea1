import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  definePractice,
  enterModule,
  may,
  maySee,
} from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../../../core/user/practice';
import type { AddonModChoiceRecord } from './server';

type Settings = Pick<
  AddonModChoiceRecord,
  'allowmultiple' | 'allowupdate' | 'limitanswers' | 'publish' | 'showresults' | 'timeclose' | 'timeopen'
>;

interface PracticeChoice extends Settings {
  options: { id: number; text: string; maxanswers: number }[];
  showpreview: boolean;
  /** Ids of the chosen options, by the id of the user. */
  answers: Map<number, number[]>;
}

function recordOf(place: PracticePlace, context: PracticeContext): AddonModChoiceRecord {
  const { world, user } = context;
  const { instance, name } = place.module;
  const { answers, options, showpreview, ...settings } = place.module.data as PracticeChoice;
  const own = answers.get(user.id) ?? [];
  const isOpen = settings.timeopen <= world.time;
  const isClosed = !!settings.timeclose && settings.timeclose <= world.time;
  const seesResults =
    may('choice:readresponses', place, context) ||
    settings.showresults === 'always' ||
    (settings.showresults === 'answered' && !!own.length) ||
    (settings.showresults === 'closed' && isClosed);
  // Those who have left the course don't count, and separate groups know nothing of one another.
  const seen = [...answers].filter(([userId]) => place.course.participants.has(userId));
  const counted = seen.filter(([userId]) => maySee(userId, place, context));
  const chose = (list: typeof seen, option: number): number[] =>
    list.filter(([, chosen]) => chosen.includes(option)).map(([userId]) => userId);

  return {
    ...settings,
    id: instance,
    name,
    mayanswer: may('choice:choose', place, context),
    options:
      isOpen || showpreview
        ? options.map((option) => ({
            ...option,
            // A place is taken whoever has it.
            countanswers: chose(seen, option.id).length,
            checked: own.includes(option.id),
          }))
        : [],
    ...(seesResults && {
      results: options.map(({ id: option, text }) => {
        const users = chose(counted, option);

        return {
          id: option,
          text,
          numberofuser: users.length,
          percentageamount: counted.length ? (100 * users.length) / counted.length : 0,
          ...(settings.publish && {
            userresponses: users.map((userId) => {
              const { fullname, profileimageurl } = summaryOf(world.getUser(userId)!, context);

              return { userid: userId, fullname, profileimageurl };
            }),
          }),
        };
      }),
    }),
  };
}

/** Adds a choice to a course. What is left out has a usual value. */
function addChoice(
  world: PracticeWorld,
  courseId: number,
  name: string,
  texts: string[],
  {
    description,
    groupmode,
    places = 0,
    answers = {},
    ...settings
  }: Partial<Settings> & {
    description?: string;
    groupmode?: 0 | 1 | 2;
    showpreview?: boolean;
    /** For each option. */
    places?: number;
    /** Numbers of options, by the name of the user. */
    answers?: Record<string, number[]>;
  } = {},
): void {
  const options = texts.map((text) => ({ id: world.nextId(), text, maxanswers: places }));
  const data: PracticeChoice = {
    allowmultiple: false,
    allowupdate: true,
    limitanswers: !!places,
    publish: true,
    showresults: 'always',
    showpreview: false,
    timeopen: 0,
    timeclose: 0,
    ...settings,
    options,
    answers: new Map(
      Object.entries(answers).map(([username, chosen]) => [
        world.getUser(username)!.id,
        chosen.map((index) => options[index].id),
      ]),
    ),
  };
  world.addModule(courseId, 1, { modname: 'choice', name, description, groupmode, completion: 2, data });
}

export default definePractice({
  rights: {
    'choice:choose': ['student', 'assistant', 'teacher'],
    'choice:readresponses': ['assistant', 'teacher'],
  },

  current: {
    mod_choice_answer: ({ cmid }, context) => {
      const { answers, options, allowupdate, timeclose } = enterModule(cmid, context).module.data as PracticeChoice;
      const own = answers.get(context.user.id) ?? [];
      const isOpen = !timeclose || timeclose > context.world.time;

      // Who can't choose anew learns that instead.
      return allowupdate && isOpen ? { options: options.map(({ id }) => id).filter((id) => own.includes(id)) } : {};
    },
  },

  functions: {
    mod_choice_get_choice: ({ cmid }, context) => recordOf(enterModule(cmid, context), context),

    mod_choice_answer: ({ cmid, options }, context) => {
      const place = enterModule(cmid, context, 'choice:choose');
      const { world, user } = context;
      const choice = place.module.data as PracticeChoice;
      const own = choice.answers.get(user.id) ?? [];
      const chosen = [...new Set(options)];
      const refuse = (code: string, message: string): never => {
        throw new PracticeError(code, message);
      };

      if (choice.timeopen > world.time) {
        refuse('notopenyet', 'This choice is not open yet.');
      }
      if (choice.timeclose && choice.timeclose <= world.time) {
        refuse('expired', 'This choice is closed. Your earlier answer counts.');
      }
      if (
        own.length &&
        !choice.allowupdate &&
        !(chosen.length === own.length && chosen.every((id) => own.includes(id)))
      ) {
        refuse('noupdate', 'You have answered already, and the answer can no longer be changed.');
      }
      if (chosen.some((id) => !choice.options.some((option) => option.id === id))) {
        refuse('optiongone', 'What you have chosen is no longer offered. Please choose again.');
      }
      if (chosen.length > 1 && !choice.allowmultiple) {
        refuse('onlyone', 'Only one of the options can be chosen.');
      }
      const full = choice.options.find(
        ({ id, maxanswers }) =>
          choice.limitanswers &&
          chosen.includes(id) &&
          !own.includes(id) &&
          [...choice.answers.values()].filter((answer) => answer.includes(id)).length >= maxanswers,
      );
      if (full) {
        refuse('full', `"${full.text}" is full now. Please choose again.`);
      }

      if (chosen.length) {
        choice.answers.set(user.id, chosen);
        if (place.module.completion === 2) {
          world.setCompletion(user.id, place.module.id, 1);
        }
      } else {
        choice.answers.delete(user.id);
      }

      return recordOf(place, context);
    },
  },

  content(world) {
    const { id } = world.addCourse({ fullname: 'Plans for January', groups: { Morning: ['mina'], Evening: ['omar'] } });
    addChoice(
      world,
      id,
      'Which evening for the lab?',
      ['Monday, 11 January, 17:00', 'Wednesday, 13 January, 17:00', 'Thursday, 14 January, 18:30'],
      {
        description: '<p>The lab is ours on three evenings in January. Each of them has room for two people.</p>',
        places: 2,
        showresults: 'answered',
        answers: { omar: [1], lea: [1] },
      },
    );
    addChoice(world, id, 'What shall we bring?', ['Bread', 'Cheese', 'Tea & <em>milk</em>', 'قهوة'], {
      allowmultiple: true,
      publish: false,
      answers: { omar: [0, 2], lea: [2] },
    });
    addChoice(world, id, 'Who speaks first?', ['I do', 'Somebody else'], { allowupdate: false, showresults: 'never' });
    addChoice(world, id, 'Where did we go?', ['To the sea', 'To the hills'], {
      timeopen: world.inDays(-20),
      timeclose: world.inDays(-4),
      answers: { mina: [1], omar: [0], lea: [1] },
    });
    addChoice(world, id, 'Where to in spring?', ['To the lakes', 'To the islands'], {
      timeopen: world.inDays(3),
      showpreview: true,
    });
    addChoice(world, id, 'What comes after the exam?', ['Sleep', 'Dancing'], { timeopen: world.inDays(30) });
    addChoice(world, id, 'One topic for each group', ['Rivers', 'Winds'], { groupmode: 1, answers: { omar: [0] } });

    const voters = world.users.filter(({ username }) => /^student\d+$/.test(username)).map(({ username }) => username);
    const vote = world.addCourse({ fullname: 'A thousand votes', students: ['mina', ...voters] });
    addChoice(world, vote.id, 'The colour of the flag', ['Green', 'Blue', 'White'], {
      answers: Object.fromEntries(voters.map((name, index) => [name, [index % 3]])),
    });
  },
});
