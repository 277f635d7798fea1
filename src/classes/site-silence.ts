import { CoreNetworkError } from './errors';

/** How long a site counts as silent after a call without an answer, in milliseconds. Any answer ends that. */
const MEMORY = 60000;
/** How long a call may take that finds out whether the site answers again, in milliseconds. */
const PATIENCE = 1000;

/** Remembers that a site doesn't answer, so that not every screen waits for it anew. */
export class CoreSiteSilence {
  private until = 0;
  private isProbing = false;
  private hasFailed = false;

  /** @param answersAgain Called with the first answer after a call that got none. */
  constructor(private readonly answersAgain: () => void = () => undefined) {}

  get isSilent(): boolean {
    return performance.now() < this.until;
  }

  /** Notes whether a call gets an answer. */
  async watchCall<T>(call: Promise<T>): Promise<T> {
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

  /**
   * Finds out whether the site answers again, with one call at a time. All others are rejected at once, and so is a
   * call that takes long.
   */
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

/** The site is still silent, so a stored answer has to do. Where none is stored, the site is asked all the same. */
export class StillSilentError extends CoreNetworkError {
  constructor() {
    super('');
  }
}
