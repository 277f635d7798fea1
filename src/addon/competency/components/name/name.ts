import { Component, Input } from '@angular/core';

import type { AddonCompetencyRecord } from '../../server';

/** The name of a competency and its number, each in its own direction. */
@Component({
  selector: 'addon-competency-name',
  template: `<bdi>{{ competency.shortname }}</bdi
    >&ngsp;<em
      ><bdi>{{ competency.idnumber }}</bdi></em
    >`,
  styles: `
    em {
      color: var(--ink-2);
      font-size: var(--text-s);
      font-style: normal;
      font-weight: 400;
      white-space: nowrap;
    }
  `,
})
export class AddonCompetencyNameComponent {
  @Input({ required: true }) competency!: AddonCompetencyRecord;
}
