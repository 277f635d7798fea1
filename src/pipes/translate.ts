import { Pipe, type PipeTransform, inject } from '@angular/core';

import { CoreTranslateProvider } from '@providers/translate';

/** Shows the text of a translation key, and follows a change of the language. */
@Pipe({ name: 'translate', pure: false })
export class CoreTranslatePipe implements PipeTransform {
  private readonly translate = inject(CoreTranslateProvider);
  private key?: string | null;
  private params?: Record<string, unknown>;
  private version = -1;
  private text = '';

  transform(key: string | null | undefined, params?: Record<string, unknown>): string {
    if (key !== this.key || this.version !== this.translate.version || !sameParams(params, this.params)) {
      this.key = key;
      this.params = params;
      this.version = this.translate.version;
      this.text = key ? this.translate.instant(key, params) : '';
    }

    return this.text;
  }
}

/** Templates write their parameters as literals, which are new records with the same values at every check. */
function sameParams(a?: Record<string, unknown>, b?: Record<string, unknown>): boolean {
  if (a === b) {
    return true;
  }
  const keys = Object.keys(a ?? {});

  return keys.length === Object.keys(b ?? {}).length && keys.every((key) => a![key] === b?.[key]);
}
