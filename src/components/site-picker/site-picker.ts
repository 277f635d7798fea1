import { Component, EventEmitter, Input, type OnChanges, type OnInit, Output, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

interface SiteChoice {
  id: string;
  fullNameAndSiteName: string;
}

/** Lets the user choose one of the accounts on the device. */
@Component({
  selector: 'core-site-picker',
  imports: [CoreTranslatePipe, IonItem, IonSelect, IonSelectOption],
  templateUrl: 'site-picker.html',
})
export class CoreSitePickerComponent implements OnChanges, OnInit {
  /** The account chosen at first, which may be found out later; the current one when not given. */
  @Input() initialSite?: string | null;
  @Output() readonly siteSelected = new EventEmitter<string>();

  sites: SiteChoice[] = [];
  selectedSite = '';

  private readonly filter = inject(CoreFilterProvider);
  private readonly sitesProvider = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  ngOnChanges(): void {
    this.selectedSite = this.initialSite || this.selectedSite;
  }

  async ngOnInit(): Promise<void> {
    this.selectedSite ||= this.sitesProvider.getCurrentSiteId();
    const entries = await this.sitesProvider.getSortedSites();

    this.sites = this.filter.formatSiteNames(entries).map(({ id, fullName: fullname, siteName: sitename }) => ({
      id,
      fullNameAndSiteName: this.translate.instant('core.fullnameandsitename', { fullname, sitename }),
    }));
  }

  selectSite(id: string): void {
    if (id && id !== this.selectedSite) {
      this.selectedSite = id;
      this.siteSelected.emit(id);
    }
  }
}
