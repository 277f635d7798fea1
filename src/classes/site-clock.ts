const MINUTE = 60000;
/** When the device's clock jumps by more than this, somebody has set it. In milliseconds. */
const JUMP = 5000;

/**
 * Knows what time it is at a site. Each answer of the site says so. Until the next one the time is worked out from the
 * device's clock, which may be wrong and may be corrected meanwhile.
 */
export class CoreSiteClock {
  /** What the device's clock would have shown at the start of the application, had it been set as it is now. */
  private origin = originNow();
  private wasHidden = false;

  /**
   * @param error How far the device's clock is ahead, in milliseconds.
   * @param corrected Called when that has changed.
   */
  constructor(
    public error = 0,
    private readonly corrected?: (error: number) => void,
  ) {
    globalThis.document?.addEventListener?.('visibilitychange', () => (this.wasHidden = true));
  }

  /** In milliseconds. */
  now(): number {
    this.followSetting();

    return Date.now() - this.error;
  }

  /**
   * Makes sure that the clock isn't earlier than something that has happened. The device's clock may have been set back
   * while the application was closed, and without a connection nothing else tells. In milliseconds.
   */
  ensureNotBefore(time: number): void {
    const missing = time - this.now();
    if (missing > 0) {
      this.error -= missing;
      this.corrected?.(this.error);
    }
  }

  /**
   * Gives the time that the device's clock will show at a time of the site, for what the device has to do then. It is
   * rounded to the minute, so that small corrections don't move everything that is planned. In milliseconds.
   */
  toDevice(time: number): number {
    return time + Math.round(this.error / MINUTE) * MINUTE;
  }

  /**
   * Takes over the time from an answer of the site.
   *
   * @param time The site's time when it answered.
   * @param askedAt When it was asked, by the device's clock. The answer was written at some moment between then and
   * now.
   */
  adjustTo(time: number, askedAt: number): void {
    this.origin = originNow();
    this.error = Math.min(Date.now() - time, Math.max(askedAt - time, this.error));
  }

  /**
   * Notices when somebody has set the device's clock. While the device sleeps only that clock runs on, which looks the
   * same and must not count.
   */
  private followSetting(): void {
    const origin = originNow();
    const jump = origin - this.origin;
    const maySleep = this.wasHidden || !!globalThis.document?.hidden;
    this.wasHidden = false;
    this.origin = origin;
    if (jump < -JUMP || (jump > JUMP && !maySleep)) {
      this.error += jump;
      this.corrected?.(this.error);
    }
  }
}

function originNow(): number {
  return Date.now() - performance.now();
}
