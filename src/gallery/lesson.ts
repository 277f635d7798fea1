import { Injectable, inject } from '@angular/core';

import { CoreConfigProvider } from '@providers/config';
import type { CorePackageResultsTaker } from '@providers/packages/packages';

/** Keeps where the user was in the gallery's lesson. */
@Injectable({ providedIn: 'root' })
export class GalleryLesson implements CorePackageResultsTaker {
  private readonly config = inject(CoreConfigProvider);

  async getValues(): Promise<Record<string, string>> {
    return JSON.parse(await this.config.get('gallery_lesson', '{}'));
  }

  take(values: object): Promise<void> {
    return this.config.set('gallery_lesson', JSON.stringify(values));
  }
}
