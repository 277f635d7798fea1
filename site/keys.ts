import { randomBytes } from 'node:crypto';

import type { PracticeUser } from './world';

/** Keys that stand for a user for one purpose, and run out. */
export class PracticeKeys {
  private readonly keys = new Map<string, { user: PracticeUser; expires: number }>();

  /** @param lifetime In seconds. */
  constructor(private readonly lifetime: number) {}

  create(user: PracticeUser): string {
    const key = randomBytes(16).toString('hex');
    this.set(key, user);

    return key;
  }

  set(key: string, user: PracticeUser): void {
    this.keys.set(key, { user, expires: Date.now() + this.lifetime * 1000 });
  }

  *[Symbol.iterator](): Iterator<[key: string, user: PracticeUser]> {
    for (const [key, { user }] of this.keys) {
      yield [key, user];
    }
  }

  find(key: string | null | undefined): PracticeUser | undefined {
    const found = this.keys.get(key ?? '');

    return found && found.expires > Date.now() ? found.user : undefined;
  }

  /** The user of a key that is good once. */
  take(key: string | null | undefined): PracticeUser | undefined {
    const user = this.find(key);
    this.keys.delete(key ?? '');

    return user;
  }

  clear(): void {
    this.keys.clear();
  }
}
