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
  /** The site takes nothing of it now. */
  isLocked?: boolean;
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
 * The item of the offline queue that a form shows and changes, and the versions of it: what the user and others make of
 * the same thing is put together here. What is to be stored waits for what was before.
 */
export class CoreFormRecord<Work extends object> {
  /** What the device has of it: saved, half-written, or both. */
  item?: CoreOfflineItem<Work>;
  localId?: number;
  /** What the screen has begun with. */
  readonly start: CoreFormStart<Work> & { files: CoreAttachment[] };
  /** What the user has saved last, or begun with: the form shows it when nothing in it is unsaved. */
  savedContent: CoreFormContent<Work>;
  /** What the site has, as far as the user knows. */
  private base?: CoreOfflineBase<Work>;
  /** What the site no longer has, though a screen may still read it from what is stored. */
  private readonly outdated = new Map<string, unknown>();
  private releaseFiles: () => void = () => undefined;
  /** What the user has chosen. It is kept elsewhere by now. */
  private readonly chosen: CoreAttachment[] = [];

  /** @param lastTask What has to end before. */
  constructor(
    start: CoreFormStart<Work>,
    readonly access: CoreOfflineFormAccess<Work>,
    private readonly page?: CoreOfflineDraft['page'],
    private lastTask: Promise<unknown> = Promise.resolve(),
  ) {
    // What the user makes of them must not change what it was made from.
    this.start = { ...start, value: structuredClone(start.value), files: flatten(start.files) };
    this.savedContent = { work: this.start.value, files: this.start.files };
    this.base = toBase(this.start);
  }

  isAbout(other: CoreFormRecord<Work>): boolean {
    return this.access.key === other.access.key && this.start.localId === other.start.localId;
  }

  /** The queue may have sent it meanwhile. */
  refresh(): Promise<void> {
    return this.enqueue(async () => void (await this.findItem()));
  }

  /** What the user has written before, here or by another way. */
  read(): Promise<CoreFormContent<Work> | undefined> {
    return this.enqueue(async () => {
      await this.findItem();
      const { item, start } = this;
      if (!item) {
        return undefined;
      }
      if (item.isSaved) {
        this.savedContent = contentOf(start.complete?.(item) ?? item);
      }
      const found = contentOf(item.draft ?? this.savedContent);
      this.holdFiles(found.files);

      return found;
    });
  }

  /** The form shows what is stored, so the next change is made from the same as that. */
  adoptStoredBase(): void {
    this.base = this.item?.base ?? this.base;
  }

  /**
   * Keeps what isn't saved yet.
   *
   * @returns The files as they are kept: the originals may be deleted.
   */
  write({ work, files }: CoreFormContent<Work>): Promise<CoreAttachment[]> {
    const known = this.base;

    return this.enqueue(async () => {
      const base = await this.findNewestBase(known);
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
      const base = await this.findNewestBase(known);
      const { localId, start } = this;
      const item = await this.access.save(work, { localId, files, base, after: start.after });
      this.item = item;
      this.localId = item.localId;
      this.chosen.push(...files);
      this.holdFiles(item.files);
      this.savedContent = { work, files: item.files };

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
        await this.findItem();
      }

      return this.savedContent;
    });
  }

  /**
   * What the user has left alone follows the site. The next time that it is saved, it was made from what is shown now.
   *
   * @returns With what others have made of that which the user has changed too, and of what the user has gone by.
   */
  mergeServerChange(
    start: CoreFormStart<Work>,
    shown: CoreFormContent<Work>,
  ): CoreFormContent<Work> & { theirs: object } {
    const { base, item, savedContent } = this;
    const newest = toBase({ ...start, files: flatten(start.files) });
    if (!base || !newest) {
      return { ...shown, theirs: {} };
    }
    // Screens show what waits in place of what the site has: that is nobody else's.
    const own = item?.isSaved ? savedContent.work : base.work;
    const isNews = ([path, now]: [string, unknown]): boolean =>
      !(this.outdated.has(path) && isSame(now, this.outdated.get(path))) &&
      !(item?.sent && isSame(now, valueAt(item.sent, path)));
    const changes = Object.entries(differences(own, newest.work)).filter(isNews);
    const onSite = changes.reduce((work, [path, value]) => replaceAt(work, path, value), base.work);
    const { value: work, theirs } = mergeVersions(shown.work, base.work, onSite);
    const mergeFiles = (files?: CoreAttachment[]): CoreAttachment[] =>
      isSame(files, base.files) ? newest.files! : files!;
    const seen = Object.fromEntries(
      Object.entries(newest.seen ?? {}).filter((entry) => isNews(entry) && !isSame(entry[1], base.seen?.[entry[0]])),
    );
    const files = mergeFiles(shown.files);
    this.savedContent = {
      work: mergeVersions(savedContent.work, base.work, onSite).value,
      files: mergeFiles(savedContent.files),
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
  markAsSeen(path: string, theirs: unknown): boolean {
    const { base } = this;
    const isGoneBy = !!base?.seen && path in base.seen;
    const before = isGoneBy ? base.seen![path] : valueAt(base?.work, path);
    if (!isSame(before, theirs)) {
      this.outdated.set(path, before);
    }
    if (isGoneBy) {
      this.base = { ...base, seen: { ...base.seen, [path]: theirs } };
    } else if (base) {
      this.base = { ...base, work: replaceAt(base.work, path, theirs) };
    }

    return !isGoneBy;
  }

  /** The form no longer shows it. */
  end(): void {
    void this.enqueue(async () => {
      this.releaseFiles();
      this.access.clearTmpFiles(this.chosen);
    });
  }

  /** What the form shows may be saved again, also when the site has it. */
  private holdFiles(files: CoreAttachment[]): void {
    const release = this.access.holdFiles(files);
    this.releaseFiles();
    this.releaseFiles = release;
  }

  private enqueue<T>(task: () => Promise<T>): Promise<T> {
    const result = this.lastTask.catch(() => undefined).then(task);
    this.lastTask = result;

    return result;
  }

  /** From what the next change is made, when something older may have reached the site. */
  private async findNewestBase(known?: CoreOfflineBase<Work>): Promise<CoreOfflineBase<Work> | undefined> {
    return this.item?.isSaved && known ? this.findItem(known) : known;
  }

  /**
   * Looks for it again: it may have been sent meanwhile, or given up on another screen.
   *
   * @returns From what the next change is made.
   */
  private async findItem(known = this.base): Promise<CoreOfflineBase<Work> | undefined> {
    const { localId, start, item: before } = this;
    const found = await this.access.open(localId ?? start.localId);
    const item = found?.unreadable === undefined ? found : undefined;
    const isOnSite = !!localId && this.access.wasSent(localId);
    this.item = item;
    this.localId = item?.localId ?? (isOnSite ? localId : undefined);
    if (item?.isSaved) {
      // The site may have got an older version of it since.
      const earlier = before?.isSaved ? before.base : undefined;

      return known && (this.base = mergeVersions(known, earlier, item.base).value);
    }
    if (!before?.isSaved) {
      return known;
    }
    if (!isOnSite) {
      this.savedContent = { work: start.value, files: start.files };
    }

    return isOnSite && known ? this.continueFromSaved(known) : known;
  }

  /** The site has what was saved: the next change is made from that. */
  private continueFromSaved(known: CoreOfflineBase<Work>): CoreOfflineBase<Work> {
    const { savedContent } = this;
    for (const [path, before] of Object.entries(differences(savedContent.work, known.work))) {
      this.outdated.set(path, before);
    }

    return (this.base = { ...known, ...savedContent });
  }
}

function toBase<Work extends object>({
  isOnSite,
  value,
  files,
  seen,
}: CoreFormRecord<Work>['start']): CoreOfflineBase<Work> | undefined {
  return isOnSite ? { work: value, files, seen } : undefined;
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
