import { Component, Input, numberAttribute } from '@angular/core';

import { flag } from '@classes/flag';

/** Draws one series of numbers as a chart, with a legend below it. */
@Component({
  selector: 'core-chart',
  template: `<ul>
    @for (label of labels; track $index) {
      <li>{{ label }}: {{ data[$index] }}</li>
    }
  </ul>`,
})
export class CoreChartComponent {
  /** Kind of chart: "pie", "doughnut", "bar", "line"… */
  @Input() type = 'pie';
  @Input() data: number[] = [];
  @Input() labels: string[] = [];
  @Input({ transform: numberAttribute }) height = 300;
  @Input() legend?: Record<string, unknown>;
  @Input() filter?: boolean | string;
  @Input() contextLevel?: string;
  @Input() contextInstanceId?: number;
  @Input() courseId?: number;
  @Input({ transform: flag }) wsNotFiltered = false;
}
