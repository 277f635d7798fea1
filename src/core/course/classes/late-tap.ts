const LATE_MS = 500;

/**
 * The site may say that an attempt is over just as the user taps on "Continue". By then a button that begins a new one
 * stands in the same place, and that attempt would count: for a moment a tap there means what stood there before.
 */
export class CoreCourseLateTap {
  /** The button that begins something new is disabled, but takes the tap. */
  isPossible = false;
  private couldContinue = false;
  private timer?: ReturnType<typeof setTimeout>;

  /** To be told of each content that the screen shows. */
  update(canContinue: boolean): void {
    if (canContinue !== this.couldContinue) {
      clearTimeout(this.timer);
      this.isPossible = this.couldContinue;
      this.couldContinue = canContinue;
      this.timer = setTimeout(() => (this.isPossible = false), LATE_MS);
    }
  }
}
