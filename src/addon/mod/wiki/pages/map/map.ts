import { Component, ElementRef, type OnInit, inject, viewChild } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { isInSight } from '@directives/scroller';
import { CoreVirtualForDirective } from '@directives/virtual-for';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFilterHelperProvider } from '@providers/filter/helper';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModWikiPageRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModWikiMapPage: {
      pages?: AddonModWikiPageRecord[];
      selected?: number;
      /** Tells the shown page from others that the site doesn't have yet. */
      selectedTitle?: string;
      homeView?: AddonModWikiPageRecord;
      moduleId: number;
      courseId: number;
    };
  }
}

export interface AddonModWikiMapResult {
  type: 'home' | 'page';
  goto: AddonModWikiPageRecord;
}

/** A page, or the letter above those that begin with it. */
type Row = { label: string; page?: undefined } | { label?: undefined; page: AddonModWikiPageRecord };

/** All pages of a subwiki, by their letters. */
@Component({
  selector: 'page-addon-mod-wiki-map',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'map.html',
})
export class AddonModWikiMapPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModWikiMapPage'>).data;
  readonly selected = this.params.selected;
  readonly homeView = this.params.homeView;
  readonly moduleId = this.params.moduleId;
  readonly courseId = this.params.courseId;
  map: Row[] = [];

  private readonly announcer = inject(CoreAnnouncer);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly filters = inject(CoreFilterHelperProvider);
  private readonly list = viewChild<CoreVirtualForDirective<Row>>(CoreVirtualForDirective);
  private readonly modal = inject(CoreModalRef);

  ngOnInit(): void {
    void this.constructMap(this.params.pages ?? []);
  }

  /** Before that the list has no height, and nothing can be scrolled. */
  ionViewDidEnter(): void {
    const selected = this.map.find(({ page }) => page && this.isSelected(page));
    const findRow = (): HTMLElement | null => this.element.querySelector('.core-nav-item-selected');
    const row = findRow();
    if (selected && !(row && isInSight(row))) {
      this.list()?.scrollTo(selected);
    }
    if (selected) {
      void this.announcer.moveFocusTo(findRow);
    }
  }

  async constructMap(pages: AddonModWikiPageRecord[]): Promise<void> {
    const sorted = await this.filters.sortByText(pages, ({ title }) => title, 'module', this.moduleId);
    this.map = sorted.flatMap(({ item, letter }, index): Row[] => [
      ...(letter && letter !== sorted[index - 1]?.letter ? [{ label: letter }] : []),
      { page: item },
    ]);
  }

  goToPage(page: AddonModWikiPageRecord): void {
    this.close({ type: 'page', goto: page });
  }

  goToWikiHome(): void {
    this.close({ type: 'home', goto: this.homeView! });
  }

  closeModal(): void {
    this.close();
  }

  protected isSelected({ id, title }: AddonModWikiPageRecord): boolean {
    return id ? id === this.selected : !this.selected && title === this.params.selectedTitle;
  }

  protected readonly idOf = ({ label, page }: Row): unknown => page?.id ?? page?.title ?? label;

  private close(result?: AddonModWikiMapResult): void {
    void this.modal.dismiss(result);
  }
}
