import { WS_CACHE_TABLE } from './site-cache';
import type { CoreDbTableSchema, SQLiteDB, SQLiteDBStatement } from './sqlitedb';

/** Names and pictures of the users whom a site has named, also for when there is no connection. */
export const USERS_TABLE: CoreDbTableSchema = {
  name: 'users',
  columns: [
    { name: 'id', type: 'INTEGER', primaryKey: true },
    { name: 'fullname', type: 'TEXT' },
    { name: 'profileimageurl', type: 'TEXT' },
  ],
};

export interface CoreSitePerson {
  id: number;
  fullname: string;
  profileimageurl: string;
}

interface KnownPerson extends CoreSitePerson {
  /** When the site was asked for the newest answer that names them, by `performance.now()`. */
  askedAt: number;
  /** When this name or picture was first seen, if that was during this run of the application. */
  changed?: number;
}

interface Change {
  from: CoreSitePerson;
  to: CoreSitePerson;
}

type Fields = Record<string, unknown>;

/** A record in an answer that is about a user, with the names of its fields for name and picture. */
interface Mention {
  userId: number;
  record: Fields;
  name: string;
  picture?: string;
}

const PICTURES = ['profileimageurl', 'userpictureurl', 'profileimageurlfrom'];

/**
 * Some sites write the same name in two ways. For this time a new name isn't replaced again, or all screens would keep
 * reloading. In milliseconds.
 */
const REST = 420000;

/**
 * When more people than this have changed at once, the site writes all names in another way. Then all stored answers
 * are marked stale.
 */
const MANY = 5;

/**
 * Keeps the name and the picture of each user the same on all screens. When an answer of the site brings a new one, the
 * stored answers are changed, too.
 */
export class CoreSitePeople {
  private known?: Promise<Map<number, KnownPerson>>;

  /** @param onChanged Called with the users who have another name or picture, once the stored answers are changed. */
  constructor(
    private readonly db: SQLiteDB,
    private readonly onChanged: (userIds: number[]) => void,
  ) {}

  /** Gives nothing when no answer has named the user yet. */
  async find(userId: number): Promise<CoreSitePerson | undefined> {
    const person = (await this.getKnown()).get(userId);

    return person && toRow(person);
  }

  /**
   * Learns names and pictures from an answer that has just come. Where a later request has brought newer ones already,
   * they are put into this answer.
   *
   * @param askedAt When the site was asked for it, by `performance.now()`.
   */
  async learnFrom(answer: unknown, askedAt: number): Promise<void> {
    const mentions = mentionsIn(answer);
    if (!mentions.length) {
      return;
    }
    const known = await this.getKnown();
    const news: CoreSitePerson[] = [];
    const changes: Change[] = [];
    // A list without pictures doesn't mean that somebody has none any more.
    for (const mention of mentions.filter(({ userId, picture }) => picture || known.has(userId))) {
      const old = known.get(mention.userId);
      const person = personOf(mention, old);
      if (old?.fullname === person.fullname && old.profileimageurl === person.profileimageurl) {
        old.askedAt = Math.max(old.askedAt, askedAt);
      } else if (old && askedAt < old.askedAt) {
        rename(mention, { from: person, to: old });
      } else if (!old?.changed || askedAt > old.changed + REST) {
        known.set(person.id, { ...person, askedAt, changed: old && askedAt });
        news.push(person);
        if (old) {
          changes.push({ from: old, to: person });
        }
      }
    }
    // Storing goes on in the background. When the disk is full, the answer is still good.
    this.store(news, changes).catch(() => undefined);
  }

  private getKnown(): Promise<Map<number, KnownPerson>> {
    this.known ??= this.db
      .getAllRecords<CoreSitePerson>(USERS_TABLE.name)
      .catch(() => [])
      .then((rows) => new Map(rows.map((row) => [row.id, { ...row, askedAt: 0 }])));

    return this.known;
  }

  private async store(news: CoreSitePerson[], changes: Change[]): Promise<void> {
    if (news.length) {
      await this.db.insertRecords(USERS_TABLE.name, news);
    }
    if (!changes.length) {
      return;
    }
    if (changes.length > MANY) {
      await this.db.updateRecordsWhere(WS_CACHE_TABLE.name, { expirationTime: 0 });
    } else {
      await Promise.all(changes.map((change) => this.renameStored(change)));
    }
    this.onChanged(changes.map(({ to }) => to.id));
  }

  /**
   * Puts the new name and picture into the stored answers. They are also marked stale, because only the site can put a
   * list into the new order.
   */
  private async renameStored(change: Change): Promise<void> {
    const rows = await this.db.getRecordsSelect<{ id: string; data: string }>(
      WS_CACHE_TABLE.name,
      'instr(data, ?) > 0',
      [JSON.stringify(change.from.fullname)],
      '',
      'id, data',
    );
    const statements = rows.flatMap(({ id, data }): SQLiteDBStatement[] => {
      const answer = JSON.parse(data);
      mentionsIn(answer).forEach((mention) => rename(mention, change));
      const renamed = JSON.stringify(answer);
      // A new answer may have replaced the row meanwhile.
      const sql = `UPDATE ${WS_CACHE_TABLE.name} SET data = ?, expirationTime = 0 WHERE id = ? AND data = ?`;

      return renamed === data && change.from.fullname === change.to.fullname ? [] : [[sql, [renamed, id, data]]];
    });
    if (statements.length) {
      await this.db.executeBatch(statements);
    }
  }
}

function toRow({ id, fullname, profileimageurl }: CoreSitePerson): CoreSitePerson {
  return { id, fullname, profileimageurl };
}

function isRecord(value: unknown): value is Fields {
  return !!value && typeof value === 'object';
}

function mentionsIn(answer: unknown): Mention[] {
  const mentions: Mention[] = [];
  // Records may be nested to any depth, so this doesn't recurse.
  const parts = [answer].filter(isRecord);
  while (parts.length) {
    const part = parts.pop()!;
    for (const value of Object.values(part)) {
      if (isRecord(value)) {
        parts.push(value);
      }
    }
    const mention = mentionOf(part);
    if (mention) {
      mentions.push(mention);
    }
  }

  return mentions;
}

/**
 * Recognises a record that is about a user. A course has an `id` and a `fullname`, too, but no picture of a user.
 * Somebody whom the viewer may not know has the user id 0, or a number that is no user's and no name.
 */
function mentionOf(record: Fields): Mention | undefined {
  const isText = (field: string): boolean => !!record[field] && typeof record[field] === 'string';
  const picture = PICTURES.find((field) => typeof record[field] === 'string');
  const name = ['userfullname', 'userfromfullname', ...(picture ? ['fullname'] : [])].find(isText);
  const id = ['userid', 'useridfrom', 'submitid', ...(name === 'fullname' ? ['id'] : [])].find(
    (field) => (record[field] ?? undefined) !== undefined,
  );
  const userId = name && id && (record.blindid ?? undefined) === undefined ? record[id] : 0;

  return typeof userId === 'number' && userId > 0 ? { userId, record, name: name!, picture } : undefined;
}

function personOf({ userId, record, name, picture }: Mention, known?: CoreSitePerson): CoreSitePerson {
  return {
    id: userId,
    fullname: record[name] as string,
    profileimageurl: picture ? (record[picture] as string) : known!.profileimageurl,
  };
}

function rename({ userId, record, name, picture }: Mention, { from, to }: Change): void {
  if (userId === to.id && record[name] === from.fullname) {
    record[name] = to.fullname;
    if (picture && record[picture] === from.profileimageurl) {
      record[picture] = to.profileimageurl;
    }
  }
}
