import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModWorkshopTaskComponent } from '../../components/task/task';
import { AddonModWorkshopHelperProvider } from '../../providers/helper';
import type { AddonModWorkshopPhaseRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModWorkshopPhaseInfoPage: {
      phases: AddonModWorkshopPhaseRecord[];
      workshopPhase: number | string;
      /** The user may hand in something now. */
      showSubmit: boolean;
      /** The workshop on the site, where example submissions are worked on. */
      externalUrl?: string;
    };
  }
}

/** The whole plan of a workshop. Closes with `true` when the user wants to write the submission. */
@Component({
  selector: 'page-addon-mod-workshop-phase-info',
  imports: [
    AddonModWorkshopTaskComponent,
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
  templateUrl: 'phase.html',
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopPhaseInfoPage {
  private readonly params = inject(CoreNavParams<'AddonModWorkshopPhaseInfoPage'>).data;
  private readonly modal = inject(CoreModalRef);
  readonly phases: AddonModWorkshopPhaseRecord[] = this.params.phases;
  readonly workshopPhase = this.params.workshopPhase;
  readonly showSubmit = this.params.showSubmit;

  constructor() {
    inject(AddonModWorkshopHelperProvider).linkExamples(this.phases, this.params.externalUrl);
    for (const phase of this.phases) {
      phase.switchUrl = phase.actions.find(({ type, url }) => type === 'switchphase' && url)?.url ?? '';
    }
  }

  isCurrent({ code }: AddonModWorkshopPhaseRecord): boolean {
    return String(code) === String(this.workshopPhase);
  }

  getSwitchText({ code }: AddonModWorkshopPhaseRecord): string {
    return `addon.mod_workshop.switchphase${code}`;
  }

  closeModal(result?: boolean): void {
    void this.modal.dismiss(result);
  }
}
