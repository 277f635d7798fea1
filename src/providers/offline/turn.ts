/** How long a group of work may get no answer, in milliseconds. */
const PATIENCE = 5000;

/** The turn of a group of work that is being sent. While it lasts, other groups wait. */
export class OfflineTurn {
  isOver = false;
  private resolve!: () => void;
  readonly over = new Promise<void>((resolve) => (this.resolve = resolve));
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    this.goOn();
  }

  /** The site has answered, or is taking a file. */
  readonly goOn = (): void => {
    this.stop();
    this.timer = setTimeout(() => this.end(), PATIENCE);
  };

  /** The others needn't wait any longer, although the group hasn't ended. */
  end(): void {
    this.isOver = true;
    this.resolve();
  }

  /** The group has ended. */
  stop(): void {
    clearTimeout(this.timer);
  }
}
