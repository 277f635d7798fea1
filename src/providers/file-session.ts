import { Injectable } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';

/**
 * Keeps the attachments of forms while they are being edited, so that the code that saves a form finds them without
 * reaching into its screen. The lists are held as they are: whoever edits one changes it for everybody.
 */
@Injectable({ providedIn: 'root' })
export class CoreFileSessionProvider {
  private readonly lists = new Map<string, CoreAttachment[]>();

  putFiles(component: string, id: string | number, files: CoreAttachment[]): void {
    this.lists.set(keyOf(component, id), files);
  }

  getFiles(component: string, id: string | number): CoreAttachment[] | undefined {
    return this.lists.get(keyOf(component, id));
  }
}

function keyOf(component: string, id: string | number): string {
  return JSON.stringify([component, String(id)]);
}
