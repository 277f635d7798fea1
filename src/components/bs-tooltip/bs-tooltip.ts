import { Component, inject } from '@angular/core';

import { CoreFormatTextDirective } from '@directives/format-text/format-text';
import { CoreNavParams } from '@providers/nav/page-view';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreBSTooltipComponent: { content: string; html?: boolean };
  }
}

/** The popover with the text of a tooltip from a site's content. */
@Component({
  selector: 'core-bs-tooltip',
  imports: [CoreFormatTextDirective],
  template: `<p class="core-padding">
    @if (html) {
      <core-format-text [text]="content" [filter]="false" />
    } @else {
      {{ content }}
    }
  </p>`,
  styles: `
    p {
      margin: 0;
      overflow-wrap: anywhere;
    }
  `,
})
export class CoreBSTooltipComponent {
  private readonly params = inject(CoreNavParams<'CoreBSTooltipComponent'>);

  readonly content = this.params.get('content');
  readonly html = !!this.params.get('html');
}
