/** Draws what the microphone hears, so that the user sees that it works. */
export class CoreAudioDrawer {
  private readonly context = new AudioContext();
  private readonly analyser = this.context.createAnalyser();
  private readonly samples = new Uint8Array(this.analyser.frequencyBinCount);
  private frame = 0;

  constructor(
    stream: MediaStream,
    private readonly canvas: HTMLCanvasElement,
  ) {
    this.context.createMediaStreamSource(stream).connect(this.analyser);
  }

  start(): void {
    this.stop();
    const draw = (): void => {
      this.frame = requestAnimationFrame(draw);
      this.draw();
    };
    draw();
  }

  stop(): void {
    cancelAnimationFrame(this.frame);
  }

  destroy(): void {
    this.stop();
    void this.context.close();
  }

  private draw(): void {
    const { canvas, samples } = this;
    const scale = devicePixelRatio;
    const width = (canvas.width = canvas.clientWidth * scale);
    const height = (canvas.height = canvas.clientHeight * scale);
    const context = canvas.getContext('2d')!;
    this.analyser.getByteTimeDomainData(samples);

    context.strokeStyle = getComputedStyle(canvas).color;
    context.lineWidth = 2 * scale;
    context.beginPath();
    samples.forEach((sample, index) => context.lineTo((index * width) / (samples.length - 1), (sample / 255) * height));
    context.stroke();
  }
}
