import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  definePractice,
  enterModule,
  groupsOf,
  may,
} from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../../../core/user/practice';
import { type AddonModFeedbackAnswers, AddonModFeedbackWay, hasAnswer, problemOf, textsOf } from './classes/way';
import type {
  AddonModFeedbackAnalysedItem,
  AddonModFeedbackAttemptRecord,
  AddonModFeedbackItemRecord,
  AddonModFeedbackRecord,
} from './server';

interface PracticeResponse {
  id: number;
  userid: number;
  answers: AddonModFeedbackAnswers;
  time: number;
}

interface PracticeFeedback extends Omit<AddonModFeedbackRecord, 'coursemodule' | 'id' | 'name'> {
  anonymous: boolean;
  items: AddonModFeedbackItemRecord[];
  responses: PracticeResponse[];
  /** What users have begun, by their ids. */
  saved: Map<number, { answers: AddonModFeedbackAnswers; page: number }>;
}

/** With fewer answers one could guess who has given them. */
const FEWEST = 2;

function feedbackOf({ module }: PracticePlace): PracticeFeedback {
  return module.data as PracticeFeedback;
}

function responsesOf(groupid: number, place: PracticePlace, context: PracticeContext): PracticeResponse[] {
  const members = membersOf(groupid, place, context);

  return feedbackOf(place).responses.filter(({ userid }) => members.has(userid));
}

/** The participants of a group, if the user may know of them. */
function membersOf(groupid: number, place: PracticePlace, context: PracticeContext): Set<number> {
  const { groupmode } = place.module;
  const group = groupsOf(place, context).find(({ id }) => id === groupid);
  if (groupid ? !group : groupmode === 1 && !may('core:allgroups', place, context)) {
    throw new PracticeError('nopermissions', 'You may not see this group.');
  }

  return group?.members ?? new Set(place.course.participants.keys());
}

function isOpen({ timeopen, timeclose }: PracticeFeedback, { world }: PracticeContext): boolean {
  return timeopen <= world.time && (!timeclose || world.time < timeclose);
}

function questionsOf({ items }: PracticeFeedback): AddonModFeedbackItemRecord[] {
  return items.filter(({ typ }) => !['captcha', 'label', 'pagebreak'].includes(typ));
}

function analyse(item: AddonModFeedbackItemRecord, responses: PracticeResponse[]): AddonModFeedbackAnalysedItem {
  const answers = responses.map((response) => response.answers[item.id]).filter(hasAnswer);
  const { id, itemnumber: number, name } = item;
  const entry = { id, number, name, label: '' };
  if (item.typ === 'multichoice') {
    const { choices } = item;
    const chosen = answers.flat().map(Number);

    return {
      ...entry,
      template: 'chart',
      labels: choices,
      chartData: choices.map((_, index) => chosen.filter((choice) => choice === index + 1).length),
    };
  }
  if (item.typ === 'numeric') {
    const values = answers.map(Number).sort((a, b) => a - b);

    return {
      ...entry,
      template: 'numeric',
      data: values,
      average: values.reduce((sum, value) => sum + value, 0) / (values.length || 1),
    };
  }

  return { ...entry, template: 'list', data: answers.map(String) };
}

let lastItem = 0;

export function question(
  typ: AddonModFeedbackItemRecord['typ'],
  name = '',
  more: Partial<AddonModFeedbackItemRecord> = {},
): AddonModFeedbackItemRecord {
  return {
    id: ++lastItem,
    typ,
    name,
    required: false,
    itemnumber: 0,
    dependitem: 0,
    dependvalue: '',
    ...more,
  } as AddonModFeedbackItemRecord;
}

function addFeedback(
  world: PracticeWorld,
  courseid: number,
  name: string,
  items: AddonModFeedbackItemRecord[],
  {
    description,
    groupmode,
    ...settings
  }: Partial<PracticeFeedback> & { description?: string; groupmode?: 0 | 1 | 2 } = {},
): void {
  let number = 0;
  const data: PracticeFeedback = {
    anonymous: false,
    autonumbering: true,
    multiple_submit: false,
    page_after_submit: '',
    site_after_submit: '',
    timeopen: 0,
    timeclose: 0,
    responses: [],
    saved: new Map(),
    ...settings,
    items: items.map((item) => ({
      ...item,
      itemnumber: ['captcha', 'label', 'pagebreak'].includes(item.typ) ? 0 : ++number,
    })),
  };
  world.addModule(courseid, 1, { modname: 'feedback', name, description, groupmode, completion: 2, data });
}

export default definePractice({
  rights: {
    'feedback:complete': ['student'],
    'feedback:viewanalysis': ['assistant', 'teacher'],
    'feedback:viewreports': ['assistant', 'teacher'],
    'feedback:edititems': ['teacher'],
  },

  current: {
    mod_feedback_save_response: ({ cmid }, context) => ({
      answers: feedbackOf(enterModule(cmid, context)).saved.get(context.user.id)?.answers ?? {},
    }),
  },

  functions: {
    mod_feedback_get_feedback: ({ cmid }, context) => {
      const place = enterModule(cmid, context);
      const { user, site } = context;
      const { anonymous, items, responses, saved, ...settings } = feedbackOf(place);
      const attempt = responses.filter(({ userid }) => userid === user.id).length;
      const begun = saved.get(user.id);

      return {
        feedback: { ...settings, id: place.module.instance, coursemodule: place.module.id, name: place.module.name },
        access: {
          isanonymous: anonymous,
          canviewanalysis: may('feedback:viewanalysis', place, context),
          canviewreports: may('feedback:viewreports', place, context),
          isempty: !items.length,
          cancomplete: may('feedback:complete', place, context),
          cansubmit: settings.multiple_submit || !attempt,
          isopen: isOpen(feedbackOf(place), context),
          canedititems: may('feedback:edititems', place, context),
        },
        items: items.map((item) =>
          item.typ === 'captcha'
            ? { ...item, recaptchapublickey: site.publicConfig['recaptchapublickey'] || 'practice' }
            : item,
        ),
        attempt,
        ...(begun && { saved: begun }),
      };
    },

    mod_feedback_save_response: ({ cmid, attempt, answers, page, finish, captcha }, context) => {
      const { world, user, site } = context;
      const place = enterModule(cmid, context, 'feedback:complete');
      const feedback = feedbackOf(place);
      const { items, responses, saved, multiple_submit: isRepeated } = feedback;
      const given = responses.filter(({ userid }) => userid === user.id).length;
      if (!isOpen(feedback, context)) {
        throw new PracticeError('feedbackclosed', 'This feedback is closed, so your answers were not taken.');
      }
      if (given !== attempt || (given && !isRepeated)) {
        throw new PracticeError('alreadysubmitted', 'You have submitted your answers already, perhaps elsewhere.');
      }
      if (!finish) {
        saved.set(user.id, { answers, page });

        return { completed: false };
      }

      const way = new AddonModFeedbackWay(items);
      const counted = way.answersOnWay(answers);
      const wrong = way.pages
        .flatMap((_, index) => way.itemsOf(index, counted))
        .filter((item) => problemOf(item, counted[item.id]))
        .map(({ typ, id }) => [`${typ}_${id}`, 'This answer is missing, or can not be taken.']);
      if (wrong.length) {
        throw new PracticeError('invalidanswers', 'Some answers are missing.', true, {
          fields: Object.fromEntries(wrong),
        });
      }
      const test = items.find(({ typ }) => typ === 'captcha');
      if (test && !site.takeCaptchaAnswer(captcha ?? '')) {
        const text = 'Please show that you are human.';
        throw new PracticeError('captcha', text, true, { fields: { [`captcha_${test.id}`]: text } });
      }
      responses.push({ id: world.nextId(), userid: user.id, answers: counted, time: world.time });
      saved.delete(user.id);
      world.setCompletion(user.id, place.module.id, 1);

      return { completed: true };
    },

    mod_feedback_get_analysis: ({ cmid, groupid }, context) => {
      const place = enterModule(cmid, context, 'feedback:viewanalysis');
      const feedback = feedbackOf(place);
      const responses = responsesOf(groupid, place, context);
      const questions = questionsOf(feedback);
      const isTooSmall = feedback.anonymous && responses.length > 0 && responses.length < FEWEST;

      return {
        completedcount: responses.length,
        itemscount: questions.length,
        items: isTooSmall ? [] : questions.map((item) => analyse(item, responses)),
        ...(isTooSmall && { warning: 'Too few people have answered to keep them anonymous.' }),
      };
    },

    mod_feedback_get_responses: ({ cmid, groupid, anonymous, from, count }, context) => {
      const place = enterModule(cmid, context, 'feedback:viewreports');
      const feedback = feedbackOf(place);
      const responses = responsesOf(groupid, place, context);
      if (feedback.anonymous !== anonymous || (anonymous && responses.length < FEWEST)) {
        return { attempts: [], total: 0 };
      }
      const attempts = responses.map(({ id, userid, answers, time }, index): AddonModFeedbackAttemptRecord => {
        const person = summaryOf(context.world.getUser(userid)!, context);

        return {
          id,
          number: index + 1,
          responses: questionsOf(feedback).map((item) => ({
            id: item.id,
            printval: textsOf(item, answers[item.id]).join(', '),
          })),
          // Neither who nor when.
          ...(!anonymous && {
            userid,
            fullname: person.fullname,
            profileimageurl: person.profileimageurl,
            courseid: place.course.id,
            timemodified: time,
          }),
        };
      });
      // The order in which people have answered would tell who they are.
      const ordered = anonymous
        ? attempts.sort((a, b) => JSON.stringify(a.responses).localeCompare(JSON.stringify(b.responses)))
        : attempts.reverse();

      return {
        attempts: ordered
          .map((attempt, index) => (anonymous ? { ...attempt, id: index + 1, number: index + 1 } : attempt))
          .slice(from, from + count),
        total: ordered.length,
      };
    },

    mod_feedback_get_non_respondents: ({ cmid, groupid, from, count }, context) => {
      const place = enterModule(cmid, context, 'feedback:viewreports');
      const { anonymous, responses, saved } = feedbackOf(place);
      if (anonymous) {
        throw new PracticeError('anonymous', 'This feedback is anonymous.');
      }
      const members = membersOf(groupid, place, context);
      const users = [...place.course.participants]
        .filter(([id, { role }]) => role === 'student' && members.has(id))
        .filter(([id]) => !responses.some(({ userid }) => userid === id))
        .map(([id]) => {
          const { fullname = '', profileimageurl } = summaryOf(context.world.getUser(id)!, context);

          return { id, fullname, profileimageurl, started: saved.has(id) };
        })
        .sort((a, b) => a.fullname.localeCompare(b.fullname));

      return { users: users.slice(from, from + count), total: users.length };
    },
  },

  content(world) {
    const crowd = world.users.filter(({ username }) => /^student\d+$/.test(username));
    const course = world.addCourse({
      fullname: 'After the lab week',
      students: ['mina', 'omar', 'lea', ...crowd.map(({ username }) => username)],
      groups: { 'Tuesday afternoon': ['mina', 'lea'], 'Thursday morning': ['omar'] },
    });
    const { id } = course;

    const clear = question('multichoice', 'How clear were the instructions?', {
      required: true,
      choicekind: 'r',
      choices: ['Very clear', 'Mostly clear', 'Rather unclear', 'Not clear at all'],
    });
    const hours = question('numeric', 'How many hours did you prepare?', { required: true, rangefrom: 0, rangeto: 20 });
    const more = question('multichoice', 'Would you come again?', { choicekind: 'd', choices: ['Yes', 'No'] });
    const items = [
      clear,
      question('pagebreak'),
      hours,
      question('textfield', 'One word for it', { maxlength: 20 }),
      question('pagebreak'),
      question('label', '', { presentation: '<p>Now about the <em>stations</em>.</p>' }),
      question('multichoice', 'Which stations helped you?', {
        choicekind: 'c',
        choices: ['Microscope', 'Potatoes in salt water', 'Colours of a leaf'],
      }),
      more,
      question('pagebreak'),
      question('textarea', 'Why not?', { required: true, dependitem: more.id, dependvalue: 'No' }),
      question('pagebreak'),
      question('textarea', 'What should we change?'),
    ];
    const answered = crowd.slice(0, 500).map(({ id: userid }, index) => ({
      id: world.nextId(),
      userid,
      answers: { [clear.id]: 1 + (index % 4), [hours.id]: index % 9 },
      time: world.inDays(-index / 100),
    }));
    addFeedback(world, id, 'Looking back at the lab week', items, {
      description: '<p>Ten minutes that help us plan the next lab week.</p>',
      groupmode: 2,
      page_after_submit: '<p>Thank you! We read every answer.</p>',
      responses: answered,
    });
    addFeedback(
      world,
      id,
      'Say it without your name',
      [question('textarea', 'What annoys you?', { required: true }), question('numeric', 'How much, from 0 to 10?')],
      { anonymous: true, multiple_submit: true },
    );
    addFeedback(world, id, 'Only for people', [
      question('textfield', 'Your favourite bird', { required: true }),
      question('pagebreak'),
      question('captcha', '', { required: true }),
    ]);
    const again = question('multichoice', 'Shall we?', { choicekind: 'r', choices: ['Yes', 'No'] });
    addFeedback(world, id, 'Shall we meet again?', [
      again,
      question('numeric', 'What did it score?', { required: true, dependitem: again.id, dependvalue: 'No' }),
      question('pagebreak'),
      question('textfield', 'When?', { dependitem: again.id, dependvalue: 'Yes' }),
    ]);
    addFeedback(world, id, 'Last year', [question('textfield', 'Too late')], { timeclose: world.inDays(-10) });
    addFeedback(world, id, 'Nothing yet', []);
    addFeedback(
      world,
      id,
      'A hundred questions',
      Array.from({ length: 100 }, (_, index) =>
        question('multichoice', `Question ${index + 1}`, { choicekind: 'r', choices: ['Yes', 'No', 'Perhaps'] }),
      ),
    );
  },
});
