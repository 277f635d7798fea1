/*
 * Joins the parts of an address, or the names of roles, with the separator of the current
 * translation.
 */
import { Injectable, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';

import type { CoreUserRoleRecord } from '../server';

/** Turns parts of a profile into lines to show. */
@Injectable({ providedIn: 'root' })
export class CoreUserHelperProvider {
  private readonly translate = inject(CoreTranslateProvider);

  formatAddress(address?: string, city?: string, country?: string): string {
    return this.join([address, city, country]);
  }

  formatRoleList(roles: CoreUserRoleRecord[] = []): string {
    return this.join(roles.map(({ name, shortname }) => name || shortname));
  }

  private join(parts: (string | undefined)[]): string {
    // Empty strings are dropped like undefined, so "", "Bergen", "Norway" get one separator, and
    // no parts give "".
    return parts.filter(Boolean).join(this.translate.instant('core.listseparator'));
  }
}
