import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreDownloadRefreshComponent } from '@components/components.module';

import type { CoreCourseSectionRecord } from '../../server';

/** How much of a section is on the device, and the way to get it there. */
@Component({
  selector: 'core-course-section-download',
  imports: [CoreDownloadRefreshComponent],
  template: `@if (enabled) {
    @if (section.isDownloading && section.total && (section.count ?? 0) < section.total) {
      <span class="core-chip" role="status">{{ section.count }} / {{ section.total }}</span>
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
  `,
})
export class CoreCourseSectionDownloadComponent {
  @Input({ required: true }) section!: CoreCourseSectionRecord;
  @Input() enabled = false;

  /** True to replace what is there. */
  @Output() readonly download = new EventEmitter<boolean>();
}
