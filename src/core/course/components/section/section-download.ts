import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreDownloadRefreshComponent } from '@components/download-refresh/download-refresh';
import { CoreConstants } from '@core/constants';

import type { CoreCourseSectionRecord } from '../../server';

/** How much of a section is on the device, and the way to get it there. */
@Component({
  selector: 'core-course-section-download',
  imports: [CoreDownloadRefreshComponent],
  template: `@if (enabled) {
    @if (section.isDownloading && section.total && (section.count ?? 0) < section.total) {
      <span class="core-chip" role="status">{{ section.count }} / {{ section.total }}</span>
    } @else if (offersDownload && size) {
      <span class="core-course-section-size">{{ size }}</span>
    }
    <core-download-refresh
      [status]="section.downloadStatus"
      [enabled]="enabled"
      [loading]="section.isDownloading || section.isCalculating"
      [canTrustDownload]="section.canCheckUpdates"
      (action)="download.emit($event)"
    />
  }`,
  styles: `
    :host {
      display: inline-flex;
      flex: none;
      align-items: center;
    }
    /* In one line with the controls of the rows. */
    core-download-refresh {
      margin-inline-end: var(--space-1);
    }
    .core-course-section-size {
      color: var(--ink-2);
      font-size: var(--text-s);
    }
  `,
})
export class CoreCourseSectionDownloadComponent {
  @Input({ required: true }) section!: CoreCourseSectionRecord;
  @Input() enabled = false;
  /** What the site's files take up, ready to be read. */
  @Input() size = '';

  /** True to replace what is there. */
  @Output() readonly download = new EventEmitter<boolean>();

  protected get offersDownload(): boolean {
    const { downloadStatus, isCalculating, isDownloading } = this.section;

    return !isCalculating && !isDownloading && downloadStatus === CoreConstants.NOT_DOWNLOADED;
  }
}
