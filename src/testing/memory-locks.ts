type Work = (lock: { name: string } | null) => unknown;

interface Request {
  name: string;
  isShared: boolean;
}

/** The browser's locks, as far as services use them, for tests in Node. */
export class MemoryLocks {
  private held: Request[] = [];
  private waiting: (() => void)[] = [];

  async request(
    name: string,
    ...parameters: [Work] | [{ mode?: 'shared' | 'exclusive'; ifAvailable?: boolean }, Work]
  ): Promise<unknown> {
    const work = parameters.pop() as Work;
    const { mode, ifAvailable } = (parameters[0] ?? {}) as { mode?: string; ifAvailable?: boolean };
    const own: Request = { name, isShared: mode === 'shared' };

    while (this.held.some((other) => other.name === name && !(other.isShared && own.isShared))) {
      if (ifAvailable) {
        return work(null);
      }
      await new Promise<void>((resolve) => this.waiting.push(resolve));
    }
    this.held.push(own);
    try {
      return await work({ name });
    } finally {
      this.held = this.held.filter((other) => other !== own);
      this.waiting.splice(0).forEach((resolve) => resolve());
    }
  }
}
