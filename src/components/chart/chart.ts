import {
  type AfterViewInit,
  Component,
  type ElementRef,
  Input,
  type OnChanges,
  type OnDestroy,
  ViewChild,
  inject,
  numberAttribute,
  signal,
} from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import type { Chart, LegendItem } from 'chart.js';

import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreFilterHelperProvider } from '@providers/filter/helper';
import { motionIsReduced } from '@providers/nav/transitions';

import { CoreIconComponent } from '../icon/icon';

/** Colours that stay apart for eyes that see some of them alike, in light and in dark. */
const COLOURS = [
  '#2a9d8f',
  '#e9a23b',
  '#4f7cc9',
  '#d1605e',
  '#8d6cab',
  '#7a9a3a',
  '#c77f3e',
  '#5aa9c9',
  '#b86aa0',
  '#8a8f98',
];

/** Draws one series of numbers as a chart, with a legend below it. The library that draws comes with the first chart. */
@Component({
  selector: 'core-chart',
  imports: [CoreIconComponent, IonItem, IonLabel, IonList],
  template: `<div class="core-chart-area" [hidden]="type === 'rows'" [style.height.px]="height">
      <canvas
        #surface
        [attr.role]="summary() ? 'img' : null"
        [attr.height]="height"
        [attr.aria-label]="summary()"
      ></canvas>
    </div>
    @if (type === 'rows') {
      <dl>
        @for (entry of entries(); track $index) {
          <div [style.--part]="entry.part">
            <dt>
              <bdi>{{ entry.text }}</bdi>
            </dt>
            <dd>{{ entry.value }}</dd>
          </div>
        }
      </dl>
    } @else if (entries().length) {
      <ion-list>
        @for (entry of entries(); track $index) {
          <ion-item>
            <core-icon slot="start" name="square" [style.color]="entry.fillStyle" />
            <ion-label>
              <bdi>{{ entry.text }}</bdi>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    }`,
  styles: `
    :host {
      display: block;
    }

    .core-chart-area {
      position: relative;
    }

    /* A card in a card would be one too many: the legend reaches from edge to edge. */
    :host-context(.core-card) ion-list {
      margin: var(--space-4) calc(-1 * var(--space-4)) calc(-1 * var(--space-4));
      border-width: 1px 0 0;
      border-radius: 0 0 var(--radius-l) var(--radius-l);
      box-shadow: none;
    }

    dl {
      display: grid;
      gap: var(--space-3);
      margin: 0;
    }

    dl > div {
      display: grid;
      grid-template-columns: 1fr auto;
      gap: var(--space-1) var(--space-3);

      &::after {
        grid-column: 1 / -1;
        height: 10px;
        border-radius: var(--radius-full);
        background: linear-gradient(var(--brand) 0 0) var(--core-start) / calc(100% * var(--part)) 100% no-repeat
          var(--surface-2);
        content: '';
      }
    }

    dt {
      overflow-wrap: anywhere;
    }

    dd {
      margin: 0;
      font-weight: 700;
    }
  `,
})
export class CoreChartComponent implements AfterViewInit, OnChanges, OnDestroy {
  /** Kind of chart: "rows" for long labels, each above its bar, or "pie", "doughnut", "bar", "line" and the like. */
  @Input() type = 'pie';
  @Input() data: number[] = [];
  /** Texts of a site, which may hold markup. */
  @Input() labels: string[] = [];
  @Input({ transform: numberAttribute }) height = 300;
  /** Settings of the drawing library's own legend, which is not shown without them. */
  @Input() legend?: Record<string, unknown>;
  @Input({ transform: flagOn }) filter: Flag = true;
  @Input() contextLevel?: string;
  @Input() contextInstanceId?: number;
  @Input() courseId?: number;
  @Input({ transform: flag }) wsNotFiltered: Flag = false;

  /** What the legend lists. */
  protected readonly entries = signal<{ text: string; fillStyle?: string; value?: number; part?: number }[]>([]);
  protected readonly summary = signal('');

  @ViewChild('surface', { static: true }) private surface!: ElementRef<HTMLCanvasElement>;

  private readonly filterHelper = inject(CoreFilterHelperProvider);
  private readonly theme = new MutationObserver(() => void this.draw());
  private chart?: Chart;
  private drawing = 0;

  ngAfterViewInit(): void {
    this.theme.observe(document.documentElement, { attributeFilter: ['class'] });
    void this.draw();
  }

  ngOnChanges(): void {
    if (this.drawing) {
      void this.draw();
    }
  }

  ngOnDestroy(): void {
    this.drawing = -1;
    this.theme.disconnect();
    this.chart?.destroy();
  }

  private async draw(): Promise<void> {
    const drawing = ++this.drawing;
    if (this.type === 'rows') {
      const texts = await Promise.all((this.labels ?? []).map((label) => this.format(label)));
      if (drawing === this.drawing) {
        const values = texts.map((_, index) => this.data?.[index] ?? 0);
        const most = Math.max(1, ...values);
        this.entries.set(texts.map((text, index) => ({ text, value: values[index], part: values[index] / most })));
      }

      return;
    }

    const [labels, { Chart }] = await Promise.all([
      Promise.all((this.labels ?? []).map((label) => this.format(label))),
      import('chart.js/auto'),
    ]);
    if (drawing !== this.drawing) {
      return;
    }

    const style = getComputedStyle(this.surface.nativeElement);
    const round = ['pie', 'doughnut', 'polarArea'].includes(this.type);
    const colours = labels.map((_, index) => COLOURS[index % COLOURS.length]);
    const grid = { color: style.getPropertyValue('--line') };
    const text = { color: style.getPropertyValue('--ink-2') };
    this.chart?.destroy();
    this.chart = new Chart(this.surface.nativeElement, {
      type: this.type as 'pie',
      data: {
        labels,
        datasets: [
          { data: [...(this.data ?? [])], backgroundColor: colours, borderColor: style.getPropertyValue('--surface') },
        ],
      },
      options: {
        maintainAspectRatio: false,
        animation: motionIsReduced() ? false : { duration: 300 },
        font: { family: style.fontFamily },
        plugins: { legend: { display: !!this.legend, ...this.legend } },
        ...(!round && { scales: { x: { grid, ticks: text }, y: { grid, ticks: text, beginAtZero: true } } }),
      },
    });

    const own = round ? (this.chart.legend as unknown as { legendItems?: LegendItem[] }).legendItems : undefined;
    this.entries.set(labels.map((label, index) => ({ text: own?.[index]?.text ?? label, fillStyle: colours[index] })));
    this.summary.set(labels.map((label, index) => `${label}: ${this.data?.[index] ?? 0}`).join(', '));
  }

  private format(label: string): Promise<string> {
    return this.filterHelper.formatTextInContext(label, this.contextLevel, this.contextInstanceId, {
      clean: true,
      singleLine: true,
      filter: !!this.filter,
      courseId: this.courseId,
      wsNotFiltered: !!this.wsNotFiltered,
    });
  }
}
