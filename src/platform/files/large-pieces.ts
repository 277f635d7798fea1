/** So much of a stream stands in memory before it goes to the disk. */
export const LARGE_PIECE = 1024 * 1024;

/** Collects the small pieces of a stream and hands them on in large ones. */
export class LargePieces {
  private pieces: Uint8Array[] = [];
  private size = 0;

  constructor(private readonly use: (content: ArrayBuffer) => Promise<void>) {}

  get isEmpty(): boolean {
    return !this.size;
  }

  async add(piece: Uint8Array): Promise<void> {
    this.pieces.push(piece);
    this.size += piece.length;
    if (this.size >= LARGE_PIECE) {
      await this.flush();
    }
  }

  async flush(): Promise<void> {
    // Not a blob: the browser keeps those outside the page, and for as long as the page has no need to tidy up.
    const content = new Uint8Array(this.size);
    let end = 0;
    for (const piece of this.pieces) {
      content.set(piece, end);
      end += piece.length;
    }
    this.pieces = [];
    this.size = 0;
    await this.use(content.buffer);
  }
}
