import { Injectable, inject } from '@angular/core';

import { CoreFilterDelegate, type CoreFilterOptions } from './delegate';
import { CoreFilterProvider } from './filter';

/** Formats texts with the filters of the place that they belong to. */
@Injectable({ providedIn: 'root' })
export class CoreFilterHelperProvider {
  private readonly delegate = inject(CoreFilterDelegate);
  private readonly filters = inject(CoreFilterProvider);

  /** @param contextLevel "system", "user", "coursecat", "course", "module" or "block", with the id of the instance. */
  async formatTextInContext(
    text: string | null | undefined,
    _contextLevel?: string | null,
    _instanceId?: number | string | null,
    options: CoreFilterOptions = {},
    siteId?: string,
  ): Promise<string> {
    const names = this.delegate.getHandlersFor(text ?? '', options).map(({ name }) => name);

    return this.filters.formatText(text, options, names, siteId);
  }
}
