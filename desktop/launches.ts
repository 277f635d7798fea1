/** Links that are to open in the application, kept while it can't take them. An empty one only asks for its window. */
export class Launches {
  private readonly waiting: string[] = [];
  private receiver?: (link: string) => void;

  get isEmpty(): boolean {
    return !this.waiting.length;
  }

  add(link: string): void {
    if (this.receiver) {
      this.receiver(link);
    } else {
      this.waiting.push(link);
    }
  }

  /** @param receiver Without one, links are kept again. */
  handTo(receiver?: (link: string) => void): void {
    this.receiver = receiver;
    if (receiver) {
      this.waiting.splice(0).forEach(receiver);
    }
  }
}
