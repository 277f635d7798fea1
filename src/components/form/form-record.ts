import type { CoreAttachment } from '@classes/attachment';
import { differences, isSame, mergeVersions, replaceAt, valueAt } from '@classes/versions';
import { isUnfinished } from '@providers/offline/item';
import type { CoreOfflineFormAccess } from '@providers/offline/offline-base';
import type { CoreOfflineBase, CoreOfflineDraft, CoreOfflineItem } from '@providers/offline/queue';

/** What a form begins with. */
export interface CoreFormStart<Work extends object> {
  /** The work that `send` gets once the user has changed it. For a record that the site has: what stands there. */
  value: Work;
  /** One list of files, or several by the names of their fields. */
  files?: CoreAttachment[] | Record<string, CoreAttachment[]>;
  /** Tells new things with the same sync id apart, such as notes about different people. */
  about?: unknown;
  /** The id of the waiting item that the user changes. */
  localId?: number;
  /** What is different in the next one, when another form has saved what was begun here: an id that the device gives. */
  next?(): Promise<Partial<Work>>;
  /**
   * The site has the record, and others may change it, too: when it was asked for `value`, by `performance.now()`; 0 when
   * nobody knows. An answer that is older than what the site has said to the user's own last change is no news.
   */
  askedAt?: number;
  /** The site takes no changes now: see `CoreForm.isLocked`. */
  isLocked?: boolean;
  /**
   * When the site stops taking the work, in seconds; 0 for never. The form is locked then, unless `canStillSave` says
   * otherwise.
   */
  until?: number;
  /**
   * A waiting item may hold less than the form shows, for example only that a draft is handed in. This adds the rest.
   */
  complete?(waiting: CoreFormContent<Work>): CoreFormContent<Work>;
  /**
   * What else the user relies on, such as the version of a text that is graded. The site refuses the work when that has
   * changed.
   */
  seen?: Record<string, unknown>;
}

/** The content of a form. All of its files are in one list, and each names the field that it belongs to. */
export interface CoreFormContent<Work> {
  work: Work;
  files: CoreAttachment[];
}

interface StoredContent<Work> extends CoreFormContent<Work> {
  isSaved: boolean;
  /** The saved version that it is, or was made from. */
  version: string;
}

/**
 * Reads and stores the offline item that a form edits, and merges the user's version of it with what others have
 * changed. Its operations run one after the other.
 *
 * It knows two versions besides the one on the screen:
 *
 * - `savedContent` is the user's own last one. By it the form tells whether there are unsaved changes.
 * - `base` is what the site had when the user's changes began. By it the site tells who has changed what.
 */
export class CoreFormRecord<Work extends object> {
  /** The stored item: saved work, a draft, or both. There is none before the first letter, and once it was given up. */
  item?: CoreOfflineItem<Work>;
  localId?: number;
  /** What the form began with. */
  readonly start: CoreFormStart<Work> & { files: CoreAttachment[] };
  /** What was saved last, or what the form began with. The form shows this when it has no unsaved changes. */
  savedContent: CoreFormContent<Work>;
  /** What the page has read since the last save. What was saved knows nothing of it, such as a new field. */
  newest?: CoreFormStart<Work>;
  /** The version on the site that the user's changes start from, as far as the user has seen it. */
  private base?: CoreOfflineBase<Work>;
  /**
   * What `base` had before, by path, where others have changed what the user has changed, too, and the user may not have
   * seen that yet. A draft is stored with these values, so that its next form asks again.
   */
  private readonly unread = new Map<string, unknown>();
  /** What the device had when the form last took over or stored something. */
  private known?: StoredContent<Work>;
  private releaseFiles: () => void = () => undefined;
  /** Files that the user has chosen. Copies of them are stored, so the originals are deleted in the end. */
  private readonly chosen: CoreAttachment[] = [];
  /** Where they lay, by the paths of the copies that drafts have of them. */
  readonly origins = new Map<string, string>();
  /** Stores what is typed while files are being copied. */
  private writeMeanwhile?: (work: Work) => void;

  /** @param lastTask The first operation waits until this has ended. */
  constructor(
    start: CoreFormStart<Work>,
    readonly access: CoreOfflineFormAccess<Work>,
    private readonly page?: CoreOfflineDraft['page'],
    private lastTask: Promise<unknown> = Promise.resolve(),
  ) {
    // The user edits copies, so that the original can be compared with them.
    this.start = { ...start, value: structuredClone(start.value), files: flatten(start.files) };
    this.savedContent = { work: this.start.value, files: this.start.files };
    this.localId = start.localId;
    this.base = toBase(this.start);
  }

  isAbout(other: CoreFormRecord<Work>): boolean {
    return this.access.key === other.access.key && this.start.localId === other.start.localId;
  }

  /** Looks up the item again, since the queue may have sent it meanwhile. */
  refresh(): Promise<void> {
    return this.enqueue(async () => void (await this.findItem()));
  }

  /** Gives what the user has written before, in this form or in another one for the same thing. */
  read(): Promise<CoreFormContent<Work> | undefined> {
    return this.enqueue(async () => {
      await this.findItem();

      return this.takeStored();
    });
  }

  /**
   * Gives what the form has to show in place of its content, because another form has changed the item.
   *
   * @param canShow Tells when that was read whether the form can still show it. Otherwise the user knows nothing of it.
   */
  readNews(canShow: () => boolean): Promise<CoreFormContent<Work> | undefined> {
    return this.enqueue(async () => {
      const { start, localId, known } = this;
      await this.findItem();
      const isFinished = this.item?.isSaved && start.askedAt === undefined;
      if (localId && !known?.isSaved && (isFinished || !this.item)) {
        // Something new that was begun here was finished elsewhere, or given up. This form goes on to the next.
        Object.assign(start.value, await start.next?.());
        await this.findNext();
      }

      return this.isGone || isSame(this.stored, this.known) || !canShow()
        ? undefined
        : (this.takeStored() ?? this.savedContent);
    });
  }

  /** The saved work that the form shows was given up on another screen. */
  get isGone(): boolean {
    return !!this.known?.isSaved && !this.localId;
  }

  /** The user has saved the item, and the site doesn't have it. */
  get isWaiting(): boolean {
    return !!this.item?.isSaved && !this.item.isTaken;
  }

  /** The form shows the stored version now, so the next change starts from the same version on the site as that one. */
  adoptStoredBase(): void {
    this.base = this.item?.base ?? this.base;
    this.unread.clear();
  }

  /** The user has been told what was saved elsewhere, so the next save may take its place. */
  startFromSaved(): void {
    if (this.known && this.item) {
      this.known.version = this.item.callid;
      this.adoptStoredBase();
    }
  }

  /**
   * Stores a draft.
   *
   * @returns The stored copies of the files: the originals may be deleted.
   */
  write({ work, files }: CoreFormContent<Work>): Promise<CoreAttachment[]> {
    const { base: known, item } = this;
    const replaces = this.version;
    this.writeMeanwhile?.(work);

    return this.enqueue(async () => {
      const base = this.withoutUnread(await this.findNewestBase(known, item));
      const { page, knownAt } = this;
      const store = async (attached: CoreAttachment[], newest?: () => Promise<Work>): Promise<CoreAttachment[]> => {
        const options = { localId: this.localId, files: attached, newest, base, knownAt, page, replaces };
        const written = await this.access.write(work, options);
        this.localId = written.localId;
        this.known = { work, files: written.files, isSaved: !!this.known?.isSaved, version: replaces };

        return written.files;
      };
      const stored = this.withCopies(files);
      const ready = stored.filter((file) => !isNew(file));
      let writing: Promise<unknown> = Promise.resolve();
      const finish = async (): Promise<Work> => {
        this.writeMeanwhile = undefined;
        await writing;

        return work;
      };
      if (ready.length < stored.length) {
        // To copy a film takes long, and a phone may end the application meanwhile. The text is stored without it.
        await store(ready);
        this.writeMeanwhile = (typed) => {
          work = typed;
          writing = writing.then(() => store(ready)).catch(() => undefined);
        };
      }
      const copies = await store(stored, finish).finally(finish);
      this.chosen.push(...files);
      files.forEach((file, index) => {
        if (isNew(file)) {
          this.origins.set(copies[index].fullPath!, file.fullPath!);
        }
      });

      return copies;
    });
  }

  keep(content: CoreFormContent<Work>): Promise<CoreOfflineItem<Work>> {
    const work = structuredClone(content.work);
    const files = [...content.files];
    this.newest = undefined;
    // Answers that come from now on are not what the user has seen while writing.
    const { base: known, item: before } = this;
    // Large files take long to store, and another tab may save something newer meanwhile.
    const replaces = this.version;

    return this.enqueue(async () => {
      const base = await this.findNewestBase(known, before);
      const { localId, knownAt } = this;
      const item = await this.access.keep(work, { localId, files: this.withCopies(files), base, knownAt, replaces });
      this.item = item;
      this.localId = item.localId;
      this.chosen.push(...files);
      this.holdFiles(item.files);
      this.savedContent = { work, files: item.files };
      this.known = { ...this.savedContent, isSaved: true, version: item.callid };

      return item;
    });
  }

  /**
   * Deletes the draft.
   *
   * @returns What the form shows then.
   */
  discard(): Promise<CoreFormContent<Work>> {
    return this.enqueue(async () => {
      if (this.localId) {
        await this.access.discard(this.localId);
        await (this.known?.isSaved ? this.findItem() : this.findNext());
        this.known = this.stored;
      }

      return this.savedContent;
    });
  }

  /** Whether the site has said something newer than what a page shows, in its answer to the user's own work. */
  isOld({ askedAt }: CoreFormStart<Work>): Promise<boolean> {
    return this.access.hasAnsweredSince(askedAt || -performance.timeOrigin, this.localId);
  }

  /**
   * Takes over what has changed on the site, except where the user has made a change too. The next save starts from
   * this version.
   *
   * @returns The content to show. `theirs` has what others have made of the fields that the user has changed, and of
   * what the user relies on (`seen`).
   */
  mergeServerChange(
    start: CoreFormStart<Work>,
    shown: CoreFormContent<Work>,
  ): CoreFormContent<Work> & { theirs: object } {
    const { base, item, savedContent } = this;
    this.newest = start;
    const newest = toBase({ ...start, files: flatten(start.files) });
    if (!base || !newest) {
      return { ...shown, theirs: {} };
    }
    // Screens show waiting work in place of the site's version, so a value that is the same there was changed by nobody
    // else.
    const own = item?.isSaved ? savedContent.work : base.work;
    // While the work is on its way, the site may have what was sent before.
    const sent = item?.isRefused ? undefined : item?.sent;
    const isNews = ([path, now]: [string, unknown]): boolean => !(sent && isSame(now, valueAt(sent, path)));
    const changes = Object.entries(differences(own, newest.work)).filter(isNews);
    const onSite = changes.reduce((work, [path, value]) => replaceAt(work, path, value), base.work);
    const { value: work, theirs } = mergeVersions(shown.work, base.work, onSite);
    this.markAsUnread(Object.keys(theirs));
    const mergeFiles = (files?: CoreAttachment[]): CoreAttachment[] =>
      isSame(files, base.files) ? newest.files! : files!;
    // What was stored before an update may name less of it.
    const known = { ...newest.seen, ...base.seen };
    const seen = Object.fromEntries(
      Object.entries(newest.seen ?? {}).filter((entry) => isNews(entry) && !isSame(entry[1], known[entry[0]])),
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
      seen: { ...known, ...seen },
    };

    return {
      work,
      files,
      theirs: { ...theirs, ...seen },
    };
  }

  /**
   * The user has been shown what somebody else has written, so the next save starts from that.
   *
   * @returns False for a value that has no field in the form: the user only relies on it (`seen`).
   */
  startFrom(path: string, theirs: unknown): boolean {
    const { base } = this;
    const isGoneBy = !!base?.seen && path in base.seen;
    if (isGoneBy) {
      this.base = { ...base, seen: { ...base.seen, [path]: theirs } };
    } else if (base) {
      this.base = { ...base, work: replaceAt(base.work, path, theirs) };
    }

    return !isGoneBy;
  }

  /** Others have written something there that the user may not have seen yet. */
  markAsUnread(paths: string[]): void {
    paths
      .filter((path) => !this.unread.has(path))
      .forEach((path) => this.unread.set(path, valueAt(this.base?.work, path)));
  }

  get hasUnread(): boolean {
    return this.unread.size > 0;
  }

  /** The user decides about what others have written, or has been led to it. */
  markAsRead(paths = [...this.unread.keys()]): void {
    paths.forEach((path) => this.unread.delete(path));
  }

  /** Called when the form edits something else or closes. */
  end(): void {
    void this.enqueue(async () => {
      this.releaseFiles();
      this.access.clearTmpFiles(this.chosen);
    });
  }

  private get version(): string {
    return this.known?.version ?? '';
  }

  private get stored(): StoredContent<Work> | undefined {
    const { item, start } = this;
    if (!item) {
      return undefined;
    }
    // Who only finds what they were making of something that is sent begins anew when that is given up.
    const isFound = isUnfinished(item) && !isSame(item.work, start.value);

    return {
      ...contentOf(item.draft ?? item),
      isSaved: item.isSaved && !isFound,
      version: item.draft?.replaces ?? (item.isSaved ? item.callid : ''),
    };
  }

  private takeStored(): CoreFormContent<Work> | undefined {
    const { item } = this;
    this.known = this.stored;
    if (!item) {
      return undefined;
    }
    if (item.isSaved) {
      this.takeSaved(item);
    } else if (item.base) {
      this.savedContent = { work: item.base.work, files: item.base.files ?? [] };
    }
    const found = contentOf(item.draft ?? this.savedContent);
    this.holdFiles(found.files);

    return found;
  }

  private takeSaved(item: CoreOfflineItem<Work>): void {
    this.savedContent = contentOf(this.start.complete?.(item) ?? item);
  }

  /**
   * Puts the stored copies in place of files that the form still had as they were chosen. Of a second copy it would learn
   * nothing, and the one that it shows would be deleted.
   */
  private withCopies(files: CoreAttachment[]): CoreAttachment[] {
    const isCopy = ({ fullPath = '', field }: CoreAttachment, file: CoreAttachment): boolean =>
      !!file.name && field === file.field && this.origins.get(fullPath) === file.fullPath;

    return files.map((file) => this.known?.files.find((copy) => isCopy(copy, file)) ?? file);
  }

  private withoutUnread(base?: CoreOfflineBase<Work>): CoreOfflineBase<Work> | undefined {
    return (
      base && {
        ...base,
        work: [...this.unread].reduce((work, [path, value]) => replaceAt(work, path, value), base.work),
      }
    );
  }

  /**
   * Keeps the stored files that the form shows. They are needed for the next save, even after the site has got them.
   */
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

  /**
   * Gives the version on the site that the next change starts from. A saved item is looked up again, because the site
   * may have got it meanwhile.
   *
   * @param before The item as it was when the user saved. It may have been looked up since.
   */
  private async findNewestBase(
    known?: CoreOfflineBase<Work>,
    before?: CoreOfflineItem<Work>,
  ): Promise<CoreOfflineBase<Work> | undefined> {
    return this.item?.isSaved && known ? this.findItem(known, before?.isSaved ? before : this.item) : known;
  }

  /** By this the store knows whether the site has taken the item since, while its next version was on the way there. */
  private get knownAt(): number {
    return this.item?.takenAt ?? 0;
  }

  /**
   * Looks up what has become of the item: it may have been changed or given up in another form, and sent.
   *
   * @returns The version on the site that the next change starts from.
   */
  private async findItem(known = this.base, before = this.item): Promise<CoreOfflineBase<Work> | undefined> {
    const { start } = this;
    const item = await this.access.open(this.localId);
    this.item = item;
    this.localId = item?.localId;
    if (!before?.isSaved) {
      return known;
    }
    if (!item) {
      this.savedContent = { work: start.value, files: start.files };

      return known;
    }
    if (item.isSaved && !isSame(contentOf(item), contentOf(before))) {
      // It was changed in another form, and may be on the site before this one shows it.
      this.takeSaved(item);
    }

    return known && (this.base = mergeVersions(known, before.base, item.base).value);
  }

  /** The form no longer edits the item that it began with, unless that has a key. */
  private async findNext(): Promise<void> {
    this.item = this.localId = undefined;
    await this.findItem();
  }
}

function toBase<Work extends object>({
  askedAt,
  value,
  files,
  seen,
}: CoreFormRecord<Work>['start']): CoreOfflineBase<Work> | undefined {
  return askedAt === undefined ? undefined : { work: value, files, seen };
}

function isNew({ name, offline }: CoreAttachment): boolean {
  return !!name && !offline;
}

function contentOf<Work>({ work, files }: CoreFormContent<Work>): CoreFormContent<Work> {
  return { work, files };
}

/** Puts the files of all lists into one, always in the same order. */
export function flatten(files: CoreFormStart<object>['files'] = []): CoreAttachment[] {
  return Array.isArray(files)
    ? [...files]
    : Object.keys(files)
        .sort()
        .flatMap((field) => (field ? files[field].map((file) => ({ ...file, field })) : files[field]));
}
