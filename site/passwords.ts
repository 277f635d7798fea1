import { PracticeError } from './practice';
import type { PracticeUser, PracticeWorld } from './world';

/** Nobody mistypes a password more often in a row. */
const FREE_ATTEMPTS = 5;
/** In seconds: it slows down a machine, and keeps nobody from their own account for long. */
const LONGEST_PAUSE = 60;

/** Lets users in by name and password, and slows down whoever tries passwords out. */
export class PracticePasswords {
  private readonly failures = new Map<string, { count: number; pauseUntil: number }>();

  constructor(private readonly world: PracticeWorld) {}

  check(username: string, password: string): PracticeUser {
    const name = username.toLowerCase();
    // Names that nobody has are treated the same: the site doesn't tell who has an account.
    const { count, pauseUntil } = this.failures.get(name) ?? { count: 0, pauseUntil: 0 };
    const pause = pauseUntil - this.world.time;
    if (pause > 0) {
      throw new PracticeError('toomanyattempts', `Too many wrong passwords. Try again in ${pause} seconds.`);
    }

    const user = this.world.getUser(name);
    if (!user || user.suspended || user.password !== password) {
      const nextPause = count < FREE_ATTEMPTS - 1 ? 0 : Math.min(2 ** (count - FREE_ATTEMPTS + 2), LONGEST_PAUSE);
      this.failures.set(name, { count: count + 1, pauseUntil: this.world.time + nextPause });
      throw new PracticeError('invalidlogin', 'Your user name or password is wrong. Try again.');
    }
    this.failures.delete(name);

    return user;
  }
}
