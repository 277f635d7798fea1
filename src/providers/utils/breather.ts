/** Splits long work on the screen's thread into short stretches, so that the screen goes on answering. */
export class Breather {
  private since = performance.now();

  /** @param stretch In milliseconds; a frame has sixteen of them. */
  constructor(private readonly stretch = 10) {}

  /** Lets everything else go first when the work has taken long enough. */
  async breathe(): Promise<void> {
    if (performance.now() - this.since > this.stretch) {
      await new Promise((resolve) => setTimeout(resolve));
      this.since = performance.now();
    }
  }
}
