import { CoreNetworkError } from './errors';

/** How long a silence is remembered, in milliseconds. Any answer ends it. */
const MEMORY = 60000;
/** A site that answers again does so within this time. In milliseconds. */
const PATIENCE = 1000;

/** Lets all screens know that a site doesn't answer, so that not each of them waits for it. */
export class CoreSiteSilence {
  private until = 0;
  private isProbing = false;
  private hasFailed = false;

  /** @param answersAgain Called with the first answer after a call that got none. */
  constructor(private readonly answersAgain: () => void = () => undefined) {}

  get isOn(): boolean {
    return performance.now() < this.until;
  }

  /** Follows a call, whoever makes it. */
  async follow<T>(call: Promise<T>): Promise<T> {
    try {
      const answer = await call;
      this.until = 0;
      if (this.hasFailed) {
        this.hasFailed = false;
        this.answersAgain();
      }

      return answer;
    } catch (error) {
      if (!(error instanceof CoreNetworkError)) {
        this.until = 0;
      } else {
        this.hasFailed = true;
        this.until = error.isSilence ? performance.now() + MEMORY : this.until;
      }
      throw error;
    }
  }

  /** One call at a time finds out whether the site answers again. All others reject at once, as does one that takes long. */
  async probe<T>(ask: () => Promise<T>): Promise<T> {
    if (this.isProbing) {
      throw new StillSilentError();
    }
    this.isProbing = true;
    let timer: ReturnType<typeof setTimeout>;
    const answer = ask().finally(() => (this.isProbing = false));
    const enough = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new StillSilentError()), PATIENCE);
    });

    return Promise.race([answer, enough]).finally(() => clearTimeout(timer));
  }
}

/** What is stored has to do. Where nothing is, the site is asked all the same. */
export class StillSilentError extends CoreNetworkError {
  constructor() {
    super('');
  }
}
