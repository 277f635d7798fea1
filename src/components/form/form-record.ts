import type { CoreAttachment } from '@classes/attachment';
import { differences, isSame, mergeVersions, replaceAt, valueAt } from '@classes/versions';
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
  /** The site has the record, and others may change it too. */
  isOnSite?: boolean;
  /** The site takes no changes now: see `CoreForm.isLocked`. */
  isLocked?: boolean;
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
}

/**
 * Reads and stores the offline item that a form edits, and merges the user's version of it with what others have
 * changed. Its operations run one after the other.
 *
 * It knows three versions besides the one on the screen:
 *
 * - `savedContent` is the user's own last one. By it the form tells whether there are unsaved changes.
 * - `base` is what the site had when the user's changes began. By it the site tells who has changed what.
 * - `outdated` has values that `base` had before. A page that reads an old answer again would bring them back.
 */
export class CoreFormRecord<Work extends object> {
  /** The stored item: saved work, a draft, or both. */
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
   * Earlier values by path, which the site has replaced. A screen may still read them from a stored answer, and then
   * nobody has changed anything.
   */
  private readonly outdated = new Map<string, unknown>();
  /**
   * What `base` had before, by path, where others have changed what the user has changed, too, and the user may not have
   * seen that yet. A draft is stored with these values, so that its next form asks again.
   */
  private readonly unseen = new Map<string, unknown>();
  /** What the device had when the form last took over or stored something. */
  private known?: StoredContent<Work>;
  private releaseFiles: () => void = () => undefined;
  /** Files that the user has chosen. Copies of them are stored, so the originals are deleted in the end. */
  private readonly chosen: CoreAttachment[] = [];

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

  /** Gives what the form has to show in place of its content, because another form has changed or sent the item. */
  readNews(): Promise<CoreFormContent<Work> | undefined> {
    return this.enqueue(async () => {
      const { localId } = this;
      await this.findItem();
      if (localId && !this.localId && !this.isGone) {
        // Whoever has finished it in another tab of the browser may have begun the next one there.
        this.start.localId = undefined;
        await this.findItem();
      }

      return this.isGone || isSame(this.stored, this.known) ? undefined : (this.takeStored() ?? this.savedContent);
    });
  }

  /** The saved work that the form shows was given up on another screen, or another window has sent it. */
  get isGone(): boolean {
    return !!this.known?.isSaved && !this.localId;
  }

  /** The form shows the stored version now, so the next change starts from the same version on the site as that one. */
  adoptStoredBase(): void {
    this.base = this.item?.base ?? this.base;
    this.unseen.clear();
  }

  /**
   * Stores a draft.
   *
   * @returns The stored copies of the files: the originals may be deleted.
   */
  write({ work, files }: CoreFormContent<Work>): Promise<CoreAttachment[]> {
    const known = this.base;

    return this.enqueue(async () => {
      const base = await this.findNewestBase(known);
      const { localId, page } = this;
      const written = await this.access.write(work, { localId, files, base: this.withoutUnseen(base), page });
      this.localId = written.localId;
      this.known = { work, files: written.files, isSaved: !!this.item?.isSaved };
      this.chosen.push(...files);

      return written.files;
    });
  }

  keep(content: CoreFormContent<Work>): Promise<CoreOfflineItem<Work>> {
    const work = structuredClone(content.work);
    const files = [...content.files];
    this.newest = undefined;
    // Answers that come from now on are not what the user has seen while writing.
    const known = this.base;

    return this.enqueue(async () => {
      const base = await this.findNewestBase(known);
      const { localId } = this;
      const item = await this.access.keep(work, { localId, files, base });
      this.item = item;
      this.localId = item.localId;
      this.chosen.push(...files);
      this.holdFiles(item.files);
      this.savedContent = { work, files: item.files };
      this.known = { ...this.savedContent, isSaved: true };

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
        await this.findItem();
        this.known = this.stored;
      }

      return this.savedContent;
    });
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
    const isNews = ([path, now]: [string, unknown]): boolean =>
      !(this.outdated.has(path) && isSame(now, this.outdated.get(path))) &&
      !(item?.sent && isSame(now, valueAt(item.sent, path)));
    const changes = Object.entries(differences(own, newest.work)).filter(isNews);
    const onSite = changes.reduce((work, [path, value]) => replaceAt(work, path, value), base.work);
    const { value: work, theirs } = mergeVersions(shown.work, base.work, onSite);
    this.markAsUnseen(Object.keys(theirs));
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
   * The user has been shown what somebody else has written, so the next save starts from that.
   *
   * @returns False for a value that has no field in the form: the user only relies on it (`seen`).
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

  /** Others have written something there that the user may not have seen yet. */
  markAsUnseen(paths: string[]): void {
    paths
      .filter((path) => !this.unseen.has(path))
      .forEach((path) => this.unseen.set(path, valueAt(this.base?.work, path)));
  }

  get hasUnseen(): boolean {
    return this.unseen.size > 0;
  }

  /** The user decides about what others have written, or has been led to it. */
  see(paths = [...this.unseen.keys()]): void {
    paths.forEach((path) => this.unseen.delete(path));
  }

  /** Called when the form edits something else or closes. */
  end(): void {
    void this.enqueue(async () => {
      this.releaseFiles();
      this.access.clearTmpFiles(this.chosen);
    });
  }

  private get stored(): StoredContent<Work> | undefined {
    const { item } = this;

    return item && { ...contentOf(item.draft ?? item), isSaved: item.isSaved };
  }

  private takeStored(): CoreFormContent<Work> | undefined {
    const { item } = this;
    this.known = this.stored;
    if (!item) {
      return undefined;
    }
    if (item.isSaved) {
      this.takeSaved(item);
    }
    const found = contentOf(item.draft ?? this.savedContent);
    this.holdFiles(found.files);

    return found;
  }

  private takeSaved(item: CoreOfflineItem<Work>): void {
    this.savedContent = contentOf(this.start.complete?.(item) ?? item);
  }

  private withoutUnseen(base?: CoreOfflineBase<Work>): CoreOfflineBase<Work> | undefined {
    return (
      base && {
        ...base,
        work: [...this.unseen].reduce((work, [path, value]) => replaceAt(work, path, value), base.work),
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
   */
  private async findNewestBase(known?: CoreOfflineBase<Work>): Promise<CoreOfflineBase<Work> | undefined> {
    return this.item?.isSaved && known ? this.findItem(known) : known;
  }

  /**
   * Looks up the item again: it may have been sent meanwhile, or given up on another screen.
   *
   * @returns The version on the site that the next change starts from.
   */
  private async findItem(known = this.base): Promise<CoreOfflineBase<Work> | undefined> {
    const { localId, start, item: before } = this;
    const found = await this.access.open(localId ?? start.localId);
    // Who gives up a change without having seen what it changes begins something new.
    const isSeen = this.savedContent.work !== start.value;
    const isFinished = !!localId && !isSeen && this.access.isNew && found?.isSaved !== false;
    if (isFinished) {
      // Another form has saved what was begun here, or given it up, so this one goes on to the next.
      start.localId = undefined;
      Object.assign(start.value, await start.next?.());
    }
    const item = found?.unreadable === undefined && !isFinished ? found : undefined;
    const isOnSite = !!localId && isSeen && this.access.wasSent(localId);
    this.item = item;
    this.localId = item?.localId ?? (isOnSite ? localId : undefined);
    if (item?.isSaved) {
      if (before?.isSaved && !isSame(contentOf(item), contentOf(before))) {
        // It was changed in another form, and may be on the site before this one shows it.
        this.takeSaved(item);
      }
      // The site may have got an earlier version of the item since.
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

  /** The site has got what was saved, so the next change starts from that. */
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

/** Puts the files of all lists into one, always in the same order. */
export function flatten(files: CoreFormStart<object>['files'] = []): CoreAttachment[] {
  return Array.isArray(files)
    ? [...files]
    : Object.keys(files)
        .sort()
        .flatMap((field) => (field ? files[field].map((file) => ({ ...file, field })) : files[field]));
}
