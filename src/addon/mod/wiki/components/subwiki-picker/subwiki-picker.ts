import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModWikiSubwikiInfo } from '../../server';
import type { AddonModWikiSubwikiGroupRecord, AddonModWikiSubwikiRecord } from '../index/index';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModWikiSubwikiPickerComponent: {
      subwikis: AddonModWikiSubwikiGroupRecord[];
      selected?: Pick<AddonModWikiSubwikiInfo, 'groupid' | 'userid'>;
    };
  }
}

/** Lets the user choose whose pages to read. Gives back the chosen subwiki. */
@Component({
  selector: 'addon-mod-wiki-subwiki-picker',
  imports: [CoreComponentsModule, IonItem, IonLabel, IonList],
  template: `<ion-list>
    @for (group of subwikis; track group.label) {
      @if (group.label) {
        <div role="listitem">
          <h2 class="core-list-divider">{{ group.label }}</h2>
        </div>
      }
      @for (subwiki of group.subwikis; track $index) {
        <ion-item
          button
          [detail]="false"
          [disabled]="!subwiki.canedit && subwiki.id <= 0"
          [class.addon-mod_wiki-subwiki-selected]="isSubwikiSelected(subwiki)"
          [class.core-nav-item-selected]="isSubwikiSelected(subwiki)"
          [attr.aria-current]="isSubwikiSelected(subwiki) || null"
          (click)="openSubwiki(subwiki)"
        >
          <ion-label class="ion-text-wrap">{{ subwiki.name }}</ion-label>
          @if (isSubwikiSelected(subwiki)) {
            <core-icon slot="end" name="checkmark" />
          }
        </ion-item>
      }
    }
  </ion-list>`,
})
export class AddonModWikiSubwikiPickerComponent {
  private readonly params = inject(CoreNavParams<'AddonModWikiSubwikiPickerComponent'>).data;
  readonly subwikis = this.params.subwikis;

  private readonly popover = inject(CoreModalRef);

  isSubwikiSelected({ groupid, userid }: AddonModWikiSubwikiRecord): boolean {
    const { selected } = this.params;

    return groupid === selected?.groupid && userid === selected.userid;
  }

  openSubwiki(subwiki: AddonModWikiSubwikiRecord): void {
    void this.popover.dismiss(subwiki);
  }
}
