/*
 * Answers the SCORM 1.2 calls of a content synchronously from memory and hands changed results to
 * a storage given from outside. The constructor builds, for each entry, a table of rules with the
 * stored values and a map of the current ones; what the content reads or sets is checked against
 * the table and then goes to the map. LMSCommit and LMSFinish compare the two, save what differs
 * and note it in the table as stored. Both need a run opened by LMSInitialize, as reading and
 * setting do, and work on the entry in scoId, which loadSco changes after closing the run before.
 */
import {
  type AddonModScormEventData,
  GO_OFFLINE_EVENT,
  LAUNCH_NEXT_SCO_EVENT,
  LAUNCH_PREV_SCO_EVENT,
  MODEBROWSE,
  MODENORMAL,
  MODEREVIEW,
  UPDATE_TOC_EVENT,
} from './constants';
import { type AddonModScormElement, makeElements } from './elements';

export type AddonModScormValue = string | number;

/** A result, with the element's name as sites write it: "cmi.interactions_0.id". */
export interface AddonModScormTrack {
  element: string;
  value: AddonModScormValue;
}

/** What an entry of the package begins with. */
export interface AddonModScormScoData {
  /** What was stored, by the names of the elements. */
  userdata: Record<string, string>;
  /** What the content can only read, such as the learner's name. */
  defaultdata: Record<string, string>;
}

/** What the object needs of the SCORM record. */
export interface AddonModScormPlayed {
  id: number;
  auto?: number | string;
  autocommit?: unknown;
}

interface Events {
  trigger(name: string, data: AddonModScormEventData, siteId: string): unknown;
}

interface Tracks {
  /** @returns Whether they are stored by now. */
  saveTracksSync(
    scoId: number,
    attempt: number,
    tracks: AddonModScormTrack[],
    scorm: AddonModScormPlayed,
    offline: boolean,
    userData: Record<number, Record<string, AddonModScormValue>>,
  ): boolean;
}

type Result = 'true' | 'false';

const AUTO_COMMIT_MS = 60000;
const INDEX = /^\d+$/;
const SCORES = ['raw', 'min', 'max'];

/**
 * The object that contents of SCORM 1.2 find as `API`. It runs beside them and answers at once; what it knows and where
 * its results go comes from outside.
 */
export class AddonModScormDataModel12 {
  /**
   * Takes both spellings, "_0." of the site and ".0." of the content. The closing dot is required,
   * so a name that ends in a number is not taken for an element of an array.
   */
  static readonly CMI_INDEX = /[._](\d+)\./g;
  static readonly ERROR_STRINGS: Record<string, string> = {
    0: 'No error',
    101: 'General exception',
    201: 'Invalid argument error',
    202: 'Element cannot have children',
    203: 'Element not an array - cannot have count',
    301: 'Not initialized',
    401: 'Not implemented error',
    402: 'Invalid set value, element is a keyword',
    403: 'Element is read only',
    404: 'Element is write only',
    405: 'Incorrect data type',
  };

  /** By entry, the values by the names under which the content knows them. */
  protected readonly currentUserData: Record<number, Record<string, AddonModScormValue>> = {};
  /**
   * By entry, the rules of the elements. A defaultvalue here is what the storage is known to have,
   * and elements of arrays get their own record beside the one with "n".
   */
  protected readonly dataModel: Record<number, Record<string, AddonModScormElement>> = {};
  protected initialized = false;
  protected errorCode = '0';
  protected timeout?: ReturnType<typeof setTimeout>;

  constructor(
    protected readonly eventsProvider: Events,
    protected readonly scormProvider: Tracks,
    protected readonly siteId: string,
    protected readonly scorm: AddonModScormPlayed,
    protected scoId: number,
    protected readonly attempt: number,
    userData: Record<number, AddonModScormScoData>,
    protected readonly mode: string = MODENORMAL,
    protected offline = false,
  ) {
    // The default parameter covers undefined alone, so an empty mode is replaced here, before init
    // writes it into the tables.
    this.mode ||= MODENORMAL;
    this.init(userData);
  }

  LMSInitialize(param?: unknown): Result {
    this.errorCode = '0';
    if (param !== '') {
      return this.fail('201');
    }
    if (this.initialized) {
      return this.fail('101');
    }
    this.initialized = true;

    return 'true';
  }

  LMSFinish(param?: unknown): Result {
    if (!this.isRunning(param)) {
      return 'false';
    }
    // Closed before any event goes out: a listener that calls loadSco then finds no open run and
    // sets off no second commit.
    this.initialized = false;
    const isStored = this.storeData(true);
    const wish = this.getEl('nav.event');
    // What was asked for once must not happen again when the content is played again.
    this.setEl('nav.event', '');
    // The content's own wish comes before the automatic step, so "previous" leads back even with
    // auto on.
    if (wish === 'continue' || (wish === '' && String(this.scorm.auto) === '1')) {
      this.triggerEvent(LAUNCH_NEXT_SCO_EVENT);
    } else if (wish !== '') {
      this.triggerEvent(LAUNCH_PREV_SCO_EVENT);
    }
    this.triggerEvent(UPDATE_TOC_EVENT);

    return isStored ? 'true' : this.fail('101');
  }

  LMSGetValue(element?: unknown): AddonModScormValue {
    this.errorCode = '0';
    const name = String(element ?? '');
    const table = this.dataModel[this.scoId];
    const generic = genericOf(name);
    if (!this.initialized) {
      this.errorCode = '301';
    } else if (Object.hasOwn(table, generic)) {
      const { mod, readerror } = table[generic];
      if (mod !== 'w') {
        return this.getEl(name);
      }
      this.errorCode = readerror!;
    } else {
      // Splits "cmi.core.lesson_status._count" into the element and the keyword. A known element
      // gives 202 or 203; if nothing matches, parent is empty, is not in the table either, and
      // gives 201.
      const [, parent = '', keyword] = /^(.*)\.(_children|_count)$/.exec(generic) ?? [];
      const isElement = Object.hasOwn(table, parent);
      this.errorCode = !isElement ? '201' : keyword === '_children' ? '202' : '203';
    }

    return '';
  }

  LMSSetValue(element?: unknown, value?: unknown): Result {
    this.errorCode = '0';
    const name = String(element ?? '');
    const text = String(value ?? '');
    const generic = genericOf(name);
    const table = this.dataModel[this.scoId];
    if (!this.initialized) {
      return this.fail('301');
    }
    if (!Object.hasOwn(table, generic)) {
      return this.fail('201');
    }
    const { mod, format, range, writeerror } = table[generic];
    // Read-only elements have no format, so mod has to be asked first. The code comes from the
    // table: 402 for keywords, 403 for fixed values, 405 for wrong data.
    if (mod === 'r' || !format!.test(text)) {
      return this.fail(writeerror);
    }
    // The two names differ when there is an index. The format has been checked by now, so a value
    // it refuses does not make an array grow.
    if (name !== generic && !this.addToArrays(name)) {
      return this.fail('201');
    }
    if (this.scorm.autocommit) {
      // A timer that runs already is kept, so frequent changes cannot put the commit off again and
      // again.
      this.timeout ??= setTimeout(() => this.LMSCommit(''), AUTO_COMMIT_MS);
    }
    if (range && text !== '') {
      const [low, high] = range.split('#').map(Number);
      const number = parseFloat(text);
      // Written as a negation so that NaN, from a text such as "-", is refused as well.
      if (!(number >= low && number <= high)) {
        return this.fail(writeerror);
      }
      this.setEl(name, number);
    } else {
      this.setEl(name, name === 'cmi.comments' ? this.getEl(name) + text : text);
    }

    return 'true';
  }

  LMSCommit(param?: unknown): Result {
    clearTimeout(this.timeout);
    this.timeout = undefined;
    if (!this.isRunning(param)) {
      return 'false';
    }
    const isStored = this.storeData(false);
    this.triggerEvent(UPDATE_TOC_EVENT);

    return isStored ? 'true' : this.fail('101');
  }

  LMSGetLastError(): string {
    return this.errorCode;
  }

  LMSGetErrorString(code?: unknown): string | undefined {
    return code === '' ? '' : AddonModScormDataModel12.ERROR_STRINGS[String(code)];
  }

  LMSGetDiagnostic(param?: unknown): unknown {
    return param === '' ? this.errorCode : param;
  }

  /** What the entry before has left unsaved is its own. */
  loadSco(scoId: number): void {
    // Has to come first, since saving and events use the scoId of the moment.
    this.endRun();
    this.scoId = scoId;
  }

  setOffline(offline: boolean): void {
    this.offline = offline;
  }

  /** For contents that are gone without a last word. */
  endRun(): void {
    if (this.initialized) {
      // A commit rather than a finish: the status is not judged, the session time is not added to
      // the total, and no other entry is launched. It needs an open run, so the flag falls
      // afterwards.
      this.LMSCommit('');
      this.initialized = false;
    }
  }

  protected init(userData: Record<number, AddonModScormScoData>): void {
    const current = this.scoId;
    for (const [id, { userdata, defaultdata }] of Object.entries(userData)) {
      const scoId = Number(id);
      const table = makeElements({ ...defaultdata, 'cmi.core.lesson_mode': this.mode });
      const values: Record<string, AddonModScormValue> = {};
      this.dataModel[scoId] = table;
      this.currentUserData[scoId] = values;
      const names = Object.keys(table).filter((name) => !name.includes('.n.') && 'defaultvalue' in table[name]);
      names.forEach((name) => (values[name] = table[name].defaultvalue!));

      // Names the table doesn't know are dropped. Numeric order puts 2 before 10, which
      // addToArrays needs: it raises a count when an index equals it, so 0, 1 and 2 give 3.
      const stored = Object.entries(userdata)
        .map(([name, value]): [string, string] => [name.replace(AddonModScormDataModel12.CMI_INDEX, '.$1.'), value])
        .filter(([name]) => Object.hasOwn(table, genericOf(name)))
        .sort(([first], [second]) => first.localeCompare(second, 'en', { numeric: true }));
      for (const [name, value] of stored) {
        // The exit keeps its stored value in the table while the current one stays empty, so a
        // stored "suspend" differs from it and is overwritten with the next save.
        table[name] = { ...table[genericOf(name)], defaultvalue: value };
        // How the last run ended says nothing of this one.
        if (name !== 'cmi.core.exit') {
          values[name] = value;
        }
      }
      // addToArrays works on the current entry, so scoId is moved along here and put back after
      // the loop.
      this.scoId = scoId;
      stored.filter(([name]) => name !== genericOf(name)).forEach(([name]) => this.addToArrays(name));
    }
    this.scoId = current;
  }

  protected getEl(name: string): AddonModScormValue {
    const values = this.currentUserData[this.scoId] ?? {};

    return Object.hasOwn(values, name) ? values[name] : '';
  }

  /**
   * No rule is checked here, which lets the class itself fill read-only elements such as counts
   * and the total time.
   */
  protected setEl(name: string, value: AddonModScormValue): void {
    (this.currentUserData[this.scoId] ??= {})[name] = value;
  }

  /** The results that have changed since they were last stored. */
  protected collectData(): AddonModScormTrack[] {
    const table = this.dataModel[this.scoId];

    return Object.entries(this.currentUserData[this.scoId])
      .filter(([name, value]) => {
        if (!name.startsWith('cmi') || name === 'cmi.core.session_time') {
          return false;
        }
        const generic = table[genericOf(name)];
        // A new copy has no defaultvalue yet, so the first value counts as changed, even an empty
        // one.
        if (!Object.hasOwn(table, name) && generic) {
          // Each element of an array is compared with what was stored of itself.
          table[name] = { ...generic };
        }

        // The comparison is strict: the number 40 differs from a stored "40". Counts are read-only
        // and are not sent; init works them out again from the stored names.
        return table[name] && table[name].mod !== 'r' && table[name].defaultvalue !== value;
      })
      .map(([name, value]) => ({ element: name.replace(AddonModScormDataModel12.CMI_INDEX, '_$1.'), value }));
  }

  protected storeData(storeTotalTime: boolean): boolean {
    if (storeTotalTime) {
      // Has to run before the changes are collected, or the final status would miss this save.
      this.judge();
    }
    const changes = this.collectData();
    const total = this.totalTime();
    // The total is read-only, so collectData leaves it out and it is added here. In review the
    // saving is skipped and the steps below go on. When saving fails, the early return leaves the
    // changes open and the session time in place, so a later call can send them again.
    if (this.mode !== MODEREVIEW && !this.save(storeTotalTime ? [...changes, total] : changes)) {
      return false;
    }
    const table = this.dataModel[this.scoId];
    for (const { element, value } of changes) {
      table[element.replace(AddonModScormDataModel12.CMI_INDEX, '.$1.')].defaultvalue = value;
    }
    if (storeTotalTime) {
      // The new total becomes the base of the next run, and the session time starts from zero so
      // that it is not added twice.
      this.setEl(total.element, total.value);
      this.setEl('cmi.core.session_time', '00:00:00');
    }

    return true;
  }

  protected totalTime(): AddonModScormTrack {
    const element = 'cmi.core.total_time';

    return {
      element,
      value: this.addTime(String(this.getEl(element)), String(this.getEl('cmi.core.session_time'))),
    };
  }

  /** @param first Hours, minutes and seconds with up to two decimals: "00:59:59.5". */
  protected addTime(first: string, second: string): string {
    // Whole hundredths keep the sum exact: "00:59:59.5" is 359950, since "5" is filled up to "50",
    // and 0.75 seconds more make 360025.
    const hundredths = [first, second]
      .map((time) => {
        const [hours, minutes, seconds] = time.split(':');
        const [whole, fraction = ''] = seconds.split('.');

        return ((Number(hours) * 60 + Number(minutes)) * 60 + Number(whole)) * 100 + Number(fraction.padEnd(2, '0'));
      })
      .reduce((sum, time) => sum + time);
    // Rounds down and fills up to two digits; longer hours stay whole. 360025 gives 01, 00 and 00
    // and, with the remainder 25, "01:00:00.25".
    const two = (number: number): string => String(Math.floor(number)).padStart(2, '0');
    const fraction = hundredths % 100;

    return (
      [hundredths / 360000, (hundredths / 6000) % 60, (hundredths / 100) % 60].map(two).join(':') +
      (fraction ? `.${two(fraction)}` : '')
    );
  }

  protected triggerEvent(name: string): void {
    this.eventsProvider.trigger(
      name,
      { scormId: this.scorm.id, scoId: this.scoId, attempt: this.attempt },
      this.siteId,
    );
  }

  private save(tracks: AddonModScormTrack[]): boolean {
    const { scoId, attempt, scorm } = this;
    // Reads this.offline anew at each call, so the second one goes to the device.
    const save = (): boolean =>
      this.scormProvider.saveTracksSync(scoId, attempt, tracks, scorm, this.offline, this.currentUserData);
    const isStored = save();
    if (isStored || this.offline) {
      return isStored;
    }
    this.offline = true;
    this.triggerEvent(GO_OFFLINE_EVENT);

    return save();
  }

  /** What the status is at the end of a run. */
  private judge(): void {
    const status = 'cmi.core.lesson_status';
    if (this.getEl(status) === 'not attempted') {
      this.setEl(status, this.mode === MODEBROWSE ? 'browsed' : 'completed');
    }
    const [score, mastery] = ['cmi.core.score.raw', 'cmi.student_data.mastery_score'].map((name) =>
      parseFloat(String(this.getEl(name))),
    );
    // The points of somebody who goes on later are not the last word.
    const isPause = this.getEl(status) === 'incomplete' && this.getEl('cmi.core.exit') === 'suspend';
    const counts = this.mode === MODENORMAL && this.getEl('cmi.core.credit') === 'credit';
    if (counts && !isPause && !Number.isNaN(score) && !Number.isNaN(mastery)) {
      // Replaces what the content reported: 75.5 of 80 fails in spite of "completed", and 80 of 80
      // passes.
      this.setEl(status, score >= mastery ? 'passed' : 'failed');
    }
  }

  /**
   * Makes room for an element of an array, which has to be there already or be the next one.
   *
   * @returns Whether it is.
   */
  private addToArrays(name: string): boolean {
    // Values that exist are left alone, so this can run again for an element that has a score
    // already.
    const setMissing = (missing: string, value: AddonModScormValue): void => {
      if (!Object.hasOwn(this.currentUserData[this.scoId], missing)) {
        this.setEl(missing, value);
      }
    };
    const [, start, kind] = /^(cmi\.(objectives|interactions)\.\d+)\./.exec(name) ?? [];
    if (kind === 'objectives') {
      setMissing(`${start}.score._children`, SCORES.join());
      SCORES.forEach((score) => setMissing(`${start}.score.${score}`, ''));
    } else if (kind) {
      setMissing(`${start}.objectives._count`, 0);
      setMissing(`${start}.correct_responses._count`, 0);
    }

    const segments = name.split('.');
    let isThere = true;
    segments.forEach((segment, place) => {
      if (place && INDEX.test(segment)) {
        const counter = `${segments.slice(0, place).join('.')}._count`;
        const count = Number(this.getEl(counter));
        const index = Number(segment);
        setMissing(counter, 0);
        // With a count of 2, index 2 is new and makes it 3, 0 and 1 exist already, and 3 would
        // leave a gap.
        if (index === count) {
          this.setEl(counter, count + 1);
        }
        isThere &&= index <= count;
      }
    });

    return isThere;
  }

  private isRunning(param: unknown): boolean {
    this.errorCode = param !== '' ? '201' : !this.initialized ? '301' : '0';

    return this.errorCode === '0';
  }

  private fail(code: string): 'false' {
    this.errorCode = code;

    return 'false';
  }
}

/** "cmi.interactions.n.id" of "cmi.interactions.0.id". */
function genericOf(name: string): string {
  // Replaces nested indexes too. A name without one comes back unchanged, which is how callers
  // tell the two kinds apart.
  return name.replace(AddonModScormDataModel12.CMI_INDEX, '.n.');
}
