import type { CoreAttachment } from '@classes/attachment';
import { differences, isSame, mergeVersions, replaceAt, valueAt } from '@classes/versions';
import type { CoreOfflineFormAccess } from '@providers/offline/offline-base';
import type { CoreOfflineBase, CoreOfflineDraft, CoreOfflineItem } from '@providers/offline/queue';

/** What the user begins with. */
export interface CoreFormStart<Work extends object> {
  /** What `send` gets, with the user's changes. For a change: what the site has. */
  value: Work;
  /** One list, or several by the names of their fields. */
  files?: CoreAttachment[] | Record<string, CoreAttachment[]>;
  /** Tells what is new from other new things with the same sync id, such as the person whom a note is about. */
  about?: unknown;
  /** Of a waiting item that is changed. */
  localId?: number;
  /** `localId` of what has to be on the site first, such as the post that a reply answers. */
  after?: number;
  /** The site has the record, and others may change it too. */
  isOnSite?: boolean;
  /** What waits may be less than the form shows, such as only that a draft is handed in. Adds the rest. */
  complete?(waiting: CoreFormContent<Work>): CoreFormContent<Work>;
  /** What else the user goes by, such as the version of a text that is graded. The site refuses when that has changed. */
  seen?: Record<string, unknown>;
}

/** What stands in a form: the files of all lists as one, in which each names its own. */
export interface CoreFormContent<Work> {
  work: Work;
  files: CoreAttachment[];
}

/**
 * The item of the offline queue that a form shows and changes. What is to be written waits for what was before.
 *
 * `start` is what the screen has begun with, `base` what the site has as far as the user knows, `resting` what the user has
 * saved last, and the item's `draft` what is being written.
 */
export class CoreFormRecord<Work extends object> {
  /** As it was found, or saved last. */
  item?: CoreOfflineItem<Work>;
  localId?: number;
  readonly start: CoreFormStart<Work> & { files: CoreAttachment[] };
  /** What the form shows when nothing in it is unsaved. */
  resting: CoreFormContent<Work>;
  /** That was saved, and the site may not have it yet. */
  private isSaved = false;
  private base?: CoreOfflineBase<Work>;
  /** What the site no longer has, though a screen may still read it from what is stored. */
  private readonly outdated = new Map<string, unknown>();
  private release: () => void = () => undefined;
  /** What the user has chosen. It is kept elsewhere by now. */
  private readonly chosen: CoreAttachment[] = [];

  /** @param working What has to end before. */
  constructor(
    start: CoreFormStart<Work>,
    readonly access: CoreOfflineFormAccess<Work>,
    private readonly page?: CoreOfflineDraft['page'],
    private working: Promise<unknown> = Promise.resolve(),
  ) {
    // What the user makes of them must not change what it was made from.
    this.start = { ...start, value: structuredClone(start.value), files: flatten(start.files) };
    this.resting = { work: this.start.value, files: this.start.files };
    this.base = this.toBase(this.start);
  }

  isAbout(other: CoreFormRecord<Work>): boolean {
    return this.access.key === other.access.key && this.start.localId === other.start.localId;
  }

  /** It was saved, and the site doesn't have it. */
  get waiting(): CoreOfflineItem<Work> | undefined {
    return this.item?.isSaved ? this.item : undefined;
  }

  /** The queue may have sent it meanwhile. */
  look(): Promise<CoreOfflineItem<Work> | undefined> {
    return this.enqueue(async () => {
      await this.find();

      return this.waiting;
    });
  }

  /** What the user has written before, here or by another way. */
  read(): Promise<CoreFormContent<Work> | undefined> {
    return this.enqueue(async () => {
      await this.find();
      const { item, waiting, start } = this;
      if (!item) {
        return undefined;
      }
      if (waiting) {
        this.resting = contentOf(start.complete?.(waiting) ?? waiting);
        this.isSaved = true;
      }
      const found = contentOf(item.draft ?? this.resting);
      this.use(found.files);

      return found;
    });
  }

  /** The form shows what was found, so the next change is made from the same as that. */
  take(): void {
    this.base = this.item?.base ?? this.base;
  }

  /** @returns The files as they are kept: the originals may be deleted. */
  write({ work, files }: CoreFormContent<Work>): Promise<CoreAttachment[]> {
    const known = this.base;

    return this.enqueue(async () => {
      const base = this.isSaved && known ? await this.find(known) : known;
      const { localId, start, page } = this;
      const written = await this.access.write(work, { localId, files, base, after: start.after, page });
      this.localId = written.localId;
      this.chosen.push(...files);

      return written.files;
    });
  }

  save(content: CoreFormContent<Work>): Promise<CoreOfflineItem<Work>> {
    const work = structuredClone(content.work);
    const files = [...content.files];
    // What the site says from now on, the user hasn't seen.
    const known = this.base;

    return this.enqueue(async () => {
      const base = this.isSaved && known ? await this.find(known) : known;
      const { localId, start } = this;
      const item = await this.access.save(work, { localId, files, base, after: start.after });
      this.item = item;
      this.localId = item.localId;
      this.chosen.push(...files);
      this.use(item.files);
      this.resting = { work, files: item.files };
      this.isSaved = true;

      return item;
    });
  }

  /**
   * Gives up what was never saved.
   *
   * @returns What the form shows then.
   */
  discard(): Promise<CoreFormContent<Work>> {
    return this.enqueue(async () => {
      if (this.localId) {
        await this.access.discard(this.localId);
        await this.find();
      }

      return this.resting;
    });
  }

  /**
   * What the user has left alone follows the site. The next time that it is saved, it was made from what is shown now.
   *
   * @returns With what others have made of that which the user has changed too, and of what the user has gone by.
   */
  follow(start: CoreFormStart<Work>, shown: CoreFormContent<Work>): CoreFormContent<Work> & { theirs: object } {
    const { base, isSaved, resting } = this;
    const newest = this.toBase({ ...start, files: flatten(start.files) });
    if (!base || !newest) {
      return { ...shown, theirs: {} };
    }
    // Screens show what waits in place of what the site has: that is nobody else's.
    const own = isSaved ? resting.work : base.work;
    const sent = this.item?.sent;
    const isNews = ([path, now]: [string, unknown]): boolean =>
      !(this.outdated.has(path) && isSame(now, this.outdated.get(path))) && !(sent && isSame(now, valueAt(sent, path)));
    const changes = Object.entries(differences(own, newest.work)).filter(isNews);
    const onSite = changes.reduce((work, [path, value]) => replaceAt(work, path, value), base.work);
    const { value: work, theirs } = mergeVersions(shown.work, base.work, onSite);
    const followFiles = (files?: CoreAttachment[]): CoreAttachment[] =>
      isSame(files, base.files) ? newest.files! : files!;
    const seen = Object.fromEntries(
      Object.entries(newest.seen ?? {}).filter((entry) => isNews(entry) && !isSame(entry[1], base.seen?.[entry[0]])),
    );
    const files = followFiles(shown.files);
    this.resting = {
      work: mergeVersions(resting.work, base.work, onSite).value,
      files: followFiles(resting.files),
    };
    this.base = {
      ...base,
      work: onSite,
      files: isSame(shown.files, base.files) ? files : base.files,
      seen: { ...base.seen, ...seen },
    };

    return {
      work,
      files,
      theirs: { ...theirs, ...seen },
    };
  }

  /**
   * The user sees what somebody else has written.
   *
   * @returns False for what doesn't stand in the form: the user has only gone by it.
   */
  acknowledge(path: string, theirs: unknown): boolean {
    const { base } = this;
    const isSeen = !!base?.seen && path in base.seen;
    const before = isSeen ? base.seen![path] : valueAt(base?.work, path);
    if (!isSame(before, theirs)) {
      this.outdated.set(path, before);
    }
    if (isSeen) {
      this.base = { ...base, seen: { ...base.seen, [path]: theirs } };
    } else if (base) {
      this.base = { ...base, work: replaceAt(base.work, path, theirs) };
    }

    return !isSeen;
  }

  /** The form no longer shows it. */
  end(): void {
    void this.enqueue(async () => {
      this.release();
      this.access.clearTmpFiles(this.chosen);
    });
  }

  /** What the form shows may be saved again, also when the site has it. */
  private use(files: CoreAttachment[]): void {
    const release = this.access.useFiles(files);
    this.release();
    this.release = release;
  }

  private enqueue<T>(task: () => Promise<T>): Promise<T> {
    const result = this.working.catch(() => undefined).then(task);
    this.working = result;

    return result;
  }

  /**
   * Looks for it again: it may have been sent meanwhile, or given up on another screen.
   *
   * @returns From what the next change is made.
   */
  private async find(known = this.base): Promise<CoreOfflineBase<Work> | undefined> {
    const { localId, start, waiting: before } = this;
    const item = await this.access.open(localId ?? start.localId);
    this.item = item?.unreadable === undefined ? item : undefined;
    const isOnSite = !!localId && this.access.wasSent(localId);
    this.localId = this.item?.localId ?? (isOnSite ? localId : undefined);
    if (this.waiting) {
      // The site may have got an older version of it since.
      return known && (this.base = mergeVersions(known, before?.base, this.waiting.base).value);
    }
    if (!this.isSaved) {
      return known;
    }
    this.isSaved = false;
    if (!isOnSite) {
      this.resting = { work: start.value, files: start.files };
    }

    return isOnSite && known ? this.goOnFrom(known) : known;
  }

  /** The site has what was saved: the next change is made from that. */
  private goOnFrom(known: CoreOfflineBase<Work>): CoreOfflineBase<Work> {
    const { resting } = this;
    for (const [path, before] of Object.entries(differences(resting.work, known.work))) {
      this.outdated.set(path, before);
    }

    return (this.base = { ...known, ...resting });
  }

  private toBase({ isOnSite, value, files, seen }: CoreFormRecord<Work>['start']): CoreOfflineBase<Work> | undefined {
    return isOnSite ? { work: value, files, seen } : undefined;
  }
}

function contentOf<Work>({ work, files }: CoreFormContent<Work>): CoreFormContent<Work> {
  return { work, files };
}

/** All lists as one, always in the same order. */
export function flatten(files: CoreFormStart<object>['files'] = []): CoreAttachment[] {
  return Array.isArray(files)
    ? [...files]
    : Object.keys(files)
        .sort()
        .flatMap((field) => (field ? files[field].map((file) => ({ ...file, field })) : files[field]));
}
