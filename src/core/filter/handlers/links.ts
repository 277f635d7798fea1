import type { CoreFilterHandler, CoreFilterOptions } from '@providers/filter/delegate';
import { linkAddresses } from '@providers/utils/html';

/** Makes links of web addresses in texts that the server has not filtered. */
export class CoreFilterLinksHandler implements CoreFilterHandler {
  readonly name = 'links';

  appliesTo(text: string, { wsNotFiltered, clean }: CoreFilterOptions): boolean {
    return !!wsNotFiltered && !clean && /https?:\/\/|www\./i.test(text);
  }

  filter(text: string): string {
    return linkAddresses(text);
  }
}
