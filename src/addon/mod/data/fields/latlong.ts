import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { Geolocation } from '@platform/plugins';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModDataFieldBaseComponent } from './field-base';

/** In milliseconds. */
const PATIENCE = 30000;
/** A metre: devices know no better where they are. */
const PLACES = 5;

/** A place on earth. */
@Component({
  selector: 'addon-mod-data-field-latlong',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, FormsModule],
  templateUrl: 'latlong.html',
  styleUrl: 'latlong.scss',
})
export class AddonModDataFieldLatlongComponent extends AddonModDataFieldBaseComponent {
  protected isLocating = false;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly geolocation = inject(Geolocation);

  protected get north(): string {
    return this.value?.content ?? '';
  }

  protected get east(): string {
    return this.value?.content1 ?? '';
  }

  getLatLongLink(north: string, east: string): string {
    return `https://www.openstreetmap.org/?mlat=${encodeURIComponent(north)}&mlon=${encodeURIComponent(east)}#map=16/${encodeURIComponent(north)}/${encodeURIComponent(east)}`;
  }

  formatLatLong(north: string, east: string): string {
    const part = (degrees: string, [above, below]: string): string =>
      `${degrees.replace(/^-/, '')}°${Number(degrees) < 0 ? below : above}`;

    return `${part(north, 'NS')}, ${part(east, 'EW')}`;
  }

  /** What was typed stays when the device doesn't know where it is, or may not say it. */
  async getLocation(event?: Event): Promise<void> {
    event?.preventDefault();
    this.isLocating = true;
    try {
      const { coords } = await this.geolocation.getCurrentPosition({ enableHighAccuracy: true, timeout: PATIENCE });
      this.values[`${this.control}_0`] = String(Number(coords.latitude.toFixed(PLACES)));
      this.values[`${this.control}_1`] = String(Number(coords.longitude.toFixed(PLACES)));
      this.announcer.say('addon.mod_data.located', true);
    } catch {
      this.domUtils.showErrorModal('addon.mod_data.errorlocation', true);
    } finally {
      this.isLocating = false;
    }
  }
}
