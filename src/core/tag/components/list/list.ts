import { Component, Input } from '@angular/core';

import { injectPageNav } from '@directives/page-nav';

import type { CoreTagRecord } from '../../server';

/** The tags of one thing. A tap on one leads to whatever else carries it. */
@Component({
  selector: 'core-tag-list',
  template: `@for (tag of tags; track tag.id) {
    <button type="button" class="core-chip core-tag" dir="auto" (click)="openTag(tag)">{{ tag.rawname }}</button>
  }`,
  styleUrl: 'list.scss',
})
export class CoreTagListComponent {
  @Input() tags?: CoreTagRecord[] | null;

  private readonly getNav = injectPageNav();

  openTag({ id, rawname, collectionid, contextid }: CoreTagRecord): void {
    void this.getNav()?.push('CoreTagIndexPage', {
      tagId: id,
      tagName: rawname,
      collectionId: collectionid,
      fromContextId: contextid,
    });
  }
}
