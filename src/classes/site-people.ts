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
  /** When the newest answer was asked for that names them. */
  asked: number;
  /** When they got this name or picture, while the application runs. */
  changed?: number;
}

interface Change {
  from: CoreSitePerson;
  to: CoreSitePerson;
}

type Fields = Record<string, unknown>;

/** A record of an answer that is about a user, with the names of the fields that say so. */
interface Mention {
  userId: number;
  record: Fields;
  name: string;
  picture?: string;
}

const PICTURES = ['profileimageurl', 'userpictureurl', 'profileimageurlfrom'];

/** A site that writes somebody now this way and now that would keep all screens busy. In milliseconds. */
const REST = 420000;

/** When more have changed at once, the site writes names in another way, and all answers are asked for again. */
const MANY = 5;

/**
 * One person has one name and one picture on all screens: whatever answer brings another one, those that were stored
 * before follow.
 */
export class CoreSitePeople {
  private known?: Promise<Map<number, KnownPerson>>;

  /** @param tell Called with those who have another name or picture, once the stored answers have it too. */
  constructor(
    private readonly db: SQLiteDB,
    private readonly tell: (userIds: number[]) => void,
  ) {}

  /** Nothing when no answer has named the user yet. */
  async find(userId: number): Promise<CoreSitePerson | undefined> {
    const person = (await this.getKnown()).get(userId);

    return person && toRow(person);
  }

  /**
   * Learns from an answer that has just come. One that was long under way gets what others have brought since.
   *
   * @param asked When it was asked for, by `performance.now()`.
   */
  async follow(answer: unknown, asked: number): Promise<void> {
    const mentions = mentionsIn(answer);
    if (!mentions.length) {
      return;
    }
    const known = await this.getKnown();
    const news: CoreSitePerson[] = [];
    const changes: Change[] = [];
    // Some lists give no pictures. Nobody has lost theirs by that.
    for (const mention of mentions.filter(({ userId, picture }) => picture || known.has(userId))) {
      const old = known.get(mention.userId);
      const person = personOf(mention, old);
      if (old?.fullname === person.fullname && old.profileimageurl === person.profileimageurl) {
        old.asked = Math.max(old.asked, asked);
      } else if (old && asked < old.asked) {
        rename(mention, { from: person, to: old });
      } else if (!old?.changed || asked > old.changed + REST) {
        known.set(person.id, { ...person, asked, changed: old && asked });
        news.push(person);
        if (old) {
          changes.push({ from: old, to: person });
        }
      }
    }
    // Nobody has to wait for the rest, and a full disk must not take away an answer that has arrived.
    this.store(news, changes).catch(() => undefined);
  }

  private getKnown(): Promise<Map<number, KnownPerson>> {
    this.known ??= this.db
      .getAllRecords<CoreSitePerson>(USERS_TABLE.name)
      .catch(() => [])
      .then((rows) => new Map(rows.map((row) => [row.id, { ...row, asked: 0 }])));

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
    this.tell(changes.map(({ to }) => to.id));
  }

  /** What only the site can change there, such as the order of a list, comes when the answer is next shown. */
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
      // Another answer may take its place meanwhile.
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
  // However deep a site nests its records.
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
 * A course has an `id` and a `fullname` too, but no picture of a user. Somebody whom the viewer may not know has the user id
 * 0, or a number that is no user's and no name.
 */
function mentionOf(record: Fields): Mention | undefined {
  const isText = (field: string): boolean => !!record[field] && typeof record[field] === 'string';
  const picture = PICTURES.find((field) => typeof record[field] === 'string');
  const name = ['userfullname', 'userfromfullname', ...(picture ? ['fullname'] : [])].find(isText);
  const id = ['userid', 'useridfrom', 'submitid', ...(name === 'fullname' ? ['id'] : [])].find(
    (field) => field in record,
  );
  const userId = name && id && !('blindid' in record) ? record[id] : 0;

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
