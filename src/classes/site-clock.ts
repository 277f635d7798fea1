const MINUTE = 60000;
/** In milliseconds. A clock that is set to another time jumps further. */
const JUMP = 5000;

/**
 * What time it is at a site. Each answer of the site tells; until the next one the device's clock runs on, which may be
 * set wrong, and may be put right meanwhile.
 */
export class CoreSiteClock {
  /** What the device's clock showed when the application started, by its setting of now. */
  private origin = originNow();
  private wasHidden = false;

  /**
   * @param error How far the device's clock is ahead, in milliseconds.
   * @param corrected Gets another error.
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
   * Something has happened at this time, so it can't be earlier. The device's clock may have been set back while the
   * application was closed, and nothing else tells of that without a connection. In milliseconds.
   */
  notBefore(time: number): void {
    const missing = time - this.now();
    if (missing > 0) {
      this.error -= missing;
      this.corrected?.(this.error);
    }
  }

  /**
   * What the device's clock will show then, for what the device is to do at a time of the site. In milliseconds, to the
   * minute, so that the next answer doesn't move everything that was planned by an instant.
   */
  toDevice(time: number): number {
    return time + Math.round(this.error / MINUTE) * MINUTE;
  }

  /**
   * @param time When the site has answered.
   * @param askedAt On the device's clock. The site has answered between then and now, and nobody knows when.
   */
  hear(time: number, askedAt: number): void {
    this.origin = originNow();
    this.error = Math.min(Date.now() - time, Math.max(askedAt - time, this.error));
  }

  /** Somebody has set the device's clock. While a device sleeps only that clock runs on, which looks the same. */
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
