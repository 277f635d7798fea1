import { randomBytes } from 'node:crypto';

import type { PracticeUser } from './world';

interface Key {
  user: PracticeUser;
  /** The token of the login that the key came from, and ends with. */
  login: string;
  expires: number;
}

/** Keys that stand for a user for one purpose, and run out. */
export class PracticeKeys {
  private readonly keys = new Map<string, Key>();

  /** @param lifetime In seconds. */
  constructor(private readonly lifetime: number) {}

  create(user: PracticeUser, login = ''): string {
    const key = randomBytes(16).toString('hex');
    this.set(key, user, login);

    return key;
  }

  set(key: string, user: PracticeUser, login = ''): void {
    this.keys.set(key, { user, login, expires: Date.now() + this.lifetime * 1000 });
  }

  *[Symbol.iterator](): Iterator<[key: string, user: PracticeUser]> {
    for (const [key, { user }] of this.keys) {
      yield [key, user];
    }
  }

  find(key: string | null | undefined): PracticeUser | undefined {
    return this.get(key)?.user;
  }

  /** For a key that is good once. */
  take(key: string | null | undefined): Key | undefined {
    const found = this.get(key);
    this.keys.delete(key ?? '');

    return found;
  }

  /** @param login The keys of other logins stay good. */
  end(user: PracticeUser, login?: string): void {
    this.keys.forEach((key, name) => {
      if (key.user === user && (login === undefined || key.login === login)) {
        this.keys.delete(name);
      }
    });
  }

  clear(): void {
    this.keys.clear();
  }

  private get(key: string | null | undefined): Key | undefined {
    const found = this.keys.get(key ?? '');

    return found && found.expires > Date.now() ? found : undefined;
  }
}
