import { Pipe, type PipeTransform } from '@angular/core';

import { linkAddresses } from '@providers/utils/html';

/** Turns the web addresses in a text into links, for `core-format-text`. */
@Pipe({ name: 'coreCreateLinks' })
export class CoreCreateLinksPipe implements PipeTransform {
  transform(text: string | null | undefined): string {
    return linkAddresses(text ?? '');
  }
}
