/*
 * Draws the framework and then the ancestors in the order they are given, with a slash after each
 * but the last. The framework is a link to a page of the site, whose address is built from the
 * path. An ancestor is only reported by its id, so the parent decides where it leads.
 */
import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreLinkDirective } from '@directives/link';

import type { AddonCompetencyPathRecord } from '../../server';

/** The way to a competency through its framework. */
@Component({
  selector: 'addon-competency-path',
  imports: [CoreLinkDirective],
  template: `<span>
      @if (path.showlinks && !competenciesOnly) {
        <a core-link [href]="frameworkUrl" [title]="path.framework.name"
          ><bdi>{{ path.framework.name }}</bdi></a
        >
      } @else {
        <bdi>{{ path.framework.name }}</bdi>
      }
    </span>
    @for (step of path.ancestors; track step.id) {
      <span>
        @if (path.showlinks || competenciesOnly) {
          <button type="button" class="core-link-button" [title]="step.name" (click)="opened.emit(step.id)">
            <bdi>{{ step.name }}</bdi>
          </button>
        } @else {
          <bdi>{{ step.name }}</bdi>
        }
      </span>
    }`,
  styles: `
    span {
      display: inline-block;
      max-width: 100%;
      margin-inline-end: 0.25em;
    }

    /* Behind the last word of a long name, too. */
    span:not(:last-child) > *::after {
      content: '\\00a0/';
      content: '\\00a0/' / '';
      color: var(--ink);
      font-weight: 400;
    }
  `,
})
export class AddonCompetencyPathComponent {
  /**
   * Its showlinks makes the framework and the ancestors pressable. With competenciesOnly the
   * ancestors are buttons whatever showlinks says, and with neither all of it is plain text.
   */
  @Input({ required: true }) path!: AddonCompetencyPathRecord;
  /** Each competency can be opened, and the framework can't. */
  @Input() competenciesOnly = false;

  /** Emits the id of the competency to open. */
  @Output() readonly opened = new EventEmitter<number>();

  protected get frameworkUrl(): string {
    const { pluginbaseurl, framework, pagecontextid } = this.path;

    // With framework 4 and page context 9 the address ends in
    // "/competencies.php?competencyframeworkid=4&pagecontextid=9".
    return `${pluginbaseurl}/competencies.php?competencyframeworkid=${framework.id}&pagecontextid=${pagecontextid}`;
  }
}
