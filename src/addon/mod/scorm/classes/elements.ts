/** What an element of the data model takes, and what the content hears otherwise. */
export interface AddonModScormElement {
  /** "r": it can only be read, "w": only written. */
  mod: 'r' | 'w' | 'rw';
  /**
   * Tested against the text before any range. Missing for elements that can only be read.
   */
  format?: RegExp;
  /** The lowest and the highest number: "0#100". */
  range?: string;
  /** What the site has. Elements of arrays have none at first. */
  defaultvalue?: string | number;
  /**
   * Needed where mod is "w", the one case in which reading a known element is refused.
   */
  readerror?: string;
  writeerror: string;
}

// The limits count one sign less than the standard's names say.
const CMI_STRING_256 = /^[^]{0,255}$/;
/**
 * The class [^] takes line breaks too, which a dot would refuse.
 */
const CMI_STRING_4096 = /^[^]{0,4096}$/;
/** Many packages keep more than the standard's 4,096 signs there; without it the learner would begin anew. */
const SUSPEND_DATA = /^[^]{0,65536}$/;
const CMI_TIME = /^[0-2]\d:[0-5]\d:[0-5]\d(\.\d{1,2})?$/;
/**
 * A length, not a time of day: "0100:99:99.5" fits, and addTime carries the extra minutes and
 * seconds. It also splits the text at the colons and relies on all three parts.
 */
const CMI_TIMESPAN = /^\d{2,4}:\d\d:\d\d(\.\d{1,2})?$/;
/**
 * Needs at least one digit, so the preferences that use it cannot be cleared with an empty text.
 */
const CMI_SINTEGER = /^-?\d+$/;
/**
 * Matches an empty text, which is how a score is cleared. A lone "-" or "." matches as well and is
 * refused later, when the range is checked.
 */
const CMI_DECIMAL = /^-?\d{0,3}(\.\d*)?$/;
const CMI_IDENTIFIER = /^[!-~]{0,255}$/;
const CMI_FEEDBACK = CMI_STRING_256;
/**
 * "not attempted" is left out: it is the value before any report, which the end of a run turns
 * into "completed" or "browsed".
 */
const CMI_STATUS = /^(passed|completed|failed|incomplete|browsed)$/;
const CMI_STATUS_2 = /^(passed|completed|failed|incomplete|browsed|not attempted)$/;
/**
 * The last alternative is empty, so an exit can be taken back.
 */
const CMI_EXIT = /^(time-out|suspend|logout|)$/;
const CMI_TYPE = /^(true-false|choice|fill-in|matching|performance|sequencing|likert|numeric)$/;
/**
 * A word or a number without a sign. All parts of the number are optional, so an empty text fits
 * too.
 */
const CMI_RESULT = /^(correct|wrong|unanticipated|neutral|\d{0,3}(\.\d*)?)$/;
/**
 * An empty text does not fit, so the content can change its wish but not withdraw it; LMSFinish
 * clears it without this check.
 */
const NAV_EVENT = /^(previous|continue)$/;

const CMI_CHILDREN = 'core,suspend_data,launch_data,comments,objectives,student_data,student_preference,interactions';
const CORE_CHILDREN =
  'student_id,student_name,lesson_location,credit,lesson_status,entry,score,total_time,lesson_mode,exit,session_time';
/**
 * The same list as SCORES in the data model, which fills it in for objectives; the two have to
 * agree.
 */
const SCORE_CHILDREN = 'raw,min,max';
const OBJECTIVES_CHILDREN = 'id,score,status';
const STUDENT_DATA_CHILDREN = 'mastery_score,max_time_allowed,time_limit_action';
const STUDENT_PREFERENCE_CHILDREN = 'audio,language,speed,text';
const INTERACTIONS_CHILDREN = 'id,objectives,time,type,correct_responses,weighting,student_response,result,latency';

/**
 * The lowest and highest number are parted by "#", as a minus sign may stand before either.
 */
const SCORE_RANGE = '0#100';
const AUDIO_RANGE = '-1#100';
const SPEED_RANGE = '-100#100';
const WEIGHTING_RANGE = '-100#100';
const TEXT_RANGE = '-1#1';

/**
 * Written out in full because addTime splits it at the colons.
 */
const NO_TIME = '00:00:00';

/**
 * The elements of SCORM 1.2, those of arrays with "n" in place of a number.
 *
 * @param given What the site says of the learner and the entry, by the names of the elements.
 */
export function makeElements(given: Record<string, string>): Record<string, AddonModScormElement> {
  const keyword = (defaultvalue: string | number): AddonModScormElement => ({
    mod: 'r',
    defaultvalue,
    writeerror: '402',
  });
  // Gives an object with one pair, to be spread into the table. An empty text from the site is
  // kept; the fallback is for a missing name.
  const fixed = (name: string, otherwise = ''): Record<string, AddonModScormElement> => ({
    [name]: { mod: 'r', defaultvalue: given[name] ?? otherwise, writeerror: '403' },
  });
  // Elements of arrays pass no defaultvalue, so their first value counts as a change.
  const value = (format: RegExp, defaultvalue?: string, range?: string): AddonModScormElement => ({
    mod: 'rw',
    format,
    range,
    defaultvalue,
    writeerror: '405',
  });
  // Has no defaultvalue; the exit and the session time, which need one from the start, add it
  // below.
  const answer = (format: RegExp, range?: string): AddonModScormElement => ({
    mod: 'w',
    format,
    range,
    readerror: '404',
    writeerror: '405',
  });

  // Made anew for each call, since the data model writes stored values into the table and two
  // entries must not share one.
  return {
    'cmi._children': keyword(CMI_CHILDREN),
    'cmi._version': keyword('3.4'),
    'cmi.core._children': keyword(CORE_CHILDREN),
    ...fixed('cmi.core.student_id'),
    ...fixed('cmi.core.student_name'),
    'cmi.core.lesson_location': value(CMI_STRING_256, ''),
    ...fixed('cmi.core.credit', 'credit'),
    'cmi.core.lesson_status': value(CMI_STATUS, 'not attempted'),
    ...fixed('cmi.core.entry'),
    'cmi.core.score._children': keyword(SCORE_CHILDREN),
    'cmi.core.score.raw': value(CMI_DECIMAL, '', SCORE_RANGE),
    'cmi.core.score.min': value(CMI_DECIMAL, '', SCORE_RANGE),
    'cmi.core.score.max': value(CMI_DECIMAL, '', SCORE_RANGE),
    ...fixed('cmi.core.total_time', NO_TIME),
    ...fixed('cmi.core.lesson_mode'),
    'cmi.core.exit': { ...answer(CMI_EXIT), defaultvalue: '' },
    'cmi.core.session_time': { ...answer(CMI_TIMESPAN), defaultvalue: NO_TIME },
    'cmi.suspend_data': value(SUSPEND_DATA, ''),
    ...fixed('cmi.launch_data'),
    'cmi.comments': value(CMI_STRING_4096, ''),
    ...fixed('cmi.comments_from_lms'),
    'cmi.objectives._children': keyword(OBJECTIVES_CHILDREN),
    'cmi.objectives._count': keyword(0),
    'cmi.objectives.n.id': value(CMI_IDENTIFIER),
    'cmi.objectives.n.score._children': { mod: 'r', writeerror: '402' },
    'cmi.objectives.n.score.raw': value(CMI_DECIMAL, undefined, SCORE_RANGE),
    'cmi.objectives.n.score.min': value(CMI_DECIMAL, undefined, SCORE_RANGE),
    'cmi.objectives.n.score.max': value(CMI_DECIMAL, undefined, SCORE_RANGE),
    'cmi.objectives.n.status': value(CMI_STATUS_2),
    'cmi.student_data._children': keyword(STUDENT_DATA_CHILDREN),
    ...fixed('cmi.student_data.mastery_score'),
    ...fixed('cmi.student_data.max_time_allowed'),
    ...fixed('cmi.student_data.time_limit_action'),
    'cmi.student_preference._children': keyword(STUDENT_PREFERENCE_CHILDREN),
    'cmi.student_preference.audio': value(CMI_SINTEGER, '0', AUDIO_RANGE),
    'cmi.student_preference.language': value(CMI_STRING_256, ''),
    'cmi.student_preference.speed': value(CMI_SINTEGER, '0', SPEED_RANGE),
    'cmi.student_preference.text': value(CMI_SINTEGER, '0', TEXT_RANGE),
    'cmi.interactions._children': keyword(INTERACTIONS_CHILDREN),
    'cmi.interactions._count': keyword(0),
    'cmi.interactions.n.id': answer(CMI_IDENTIFIER),
    'cmi.interactions.n.objectives._count': { mod: 'r', writeerror: '402' },
    'cmi.interactions.n.objectives.n.id': answer(CMI_IDENTIFIER),
    'cmi.interactions.n.time': answer(CMI_TIME),
    'cmi.interactions.n.type': answer(CMI_TYPE),
    'cmi.interactions.n.correct_responses._count': { mod: 'r', writeerror: '402' },
    'cmi.interactions.n.correct_responses.n.pattern': answer(CMI_FEEDBACK),
    'cmi.interactions.n.weighting': answer(CMI_DECIMAL, WEIGHTING_RANGE),
    'cmi.interactions.n.student_response': answer(CMI_FEEDBACK),
    'cmi.interactions.n.result': answer(CMI_RESULT),
    'cmi.interactions.n.latency': answer(CMI_TIMESPAN),
    'nav.event': { ...value(NAV_EVENT), defaultvalue: '' },
  };
}
