import { FormControl } from '@angular/forms';

import type { CoreAttachment } from '@classes/attachment';

/** What stands in the reply form. */
export interface AddonModForumReplyData {
  /** The post that is answered, or that the unsent reply answers which is changed; 0 while no form is open. */
  replyingTo: number;
  /** The form changes an unsent reply. */
  isEditing: boolean;
  /** What the user has typed, which is no markup. */
  subject: string;
  /** Nothing until the editor has reported a text. */
  message: string | null;
  files: CoreAttachment[];
  isprivatereply: boolean;
}

/** What a form began with. */
export type AddonModForumOriginalData = Partial<
  Pick<AddonModForumReplyData, 'message' | 'files' | 'isprivatereply'>
> & { subject?: string | null };

/** The one reply form of a page, which stands in one of its posts. */
export class AddonModForumReplyForm implements AddonModForumReplyData {
  replyingTo = 0;
  isEditing = false;
  /** The unsent reply that is changed: a post may have several. */
  localId?: number;
  subject = '';
  message: string | null = null;
  files: CoreAttachment[] = [];
  isprivatereply = false;
  advanced = false;

  readonly control = new FormControl<string | null>(null);

  /** @param original Stays the same record, as do the form and its control: all posts hold them. */
  constructor(private readonly original: AddonModForumOriginalData) {}

  open(form: Partial<AddonModForumReplyData & Pick<AddonModForumReplyForm, 'localId'>>): void {
    const { subject = '', message = null, files = [], isprivatereply = false } = form;
    const { replyingTo = 0, isEditing = false, localId } = form;
    Object.assign(this, { replyingTo, isEditing, localId, subject, message, isprivatereply });
    this.files = [...files];
    this.advanced = files.length > 0;
    Object.assign(this.original, { subject, message, files: [...files], isprivatereply });
    this.control.setValue(message);
  }

  close(): void {
    this.open({});
  }
}
