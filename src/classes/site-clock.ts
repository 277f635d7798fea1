const MINUTE = 60000;

/**
 * What time it is at a site. Each answer of the site tells; until the next one the device's clock runs on, which may be
 * set wrong.
 */
export class CoreSiteClock {
  /** @param error How far the device's clock is ahead, in milliseconds. */
  constructor(public error = 0) {}

  /** In milliseconds. */
  now(): number {
    return Date.now() - this.error;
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
    this.error = Math.min(Date.now() - time, Math.max(askedAt - time, this.error));
  }
}
