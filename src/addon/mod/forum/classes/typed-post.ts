import { inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import type { CoreForm } from '@components/form/core-form';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreTextUtilsProvider } from '@providers/utils/text';

/** A form's post as it is typed: its subject is markup for the site, and none for its writer. */
export class AddonModForumTypedPost {
  private readonly filters = inject(CoreFilterProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private markup?: string;
  private typed = '';

  constructor(private readonly form: Pick<CoreForm<{ subject: string; message: string }>, 'value' | 'files'>) {}

  get subject(): string {
    const { subject } = this.form.value;
    if (subject !== this.markup) {
      this.markup = subject;
      this.typed = this.filters.plain(subject);
    }

    return this.typed;
  }

  set subject(text: string) {
    this.typed = text;
    this.markup = this.form.value.subject = this.textUtils.escapeHTML(text);
  }

  get message(): string {
    return this.form.value.message;
  }

  set message(text: string | null) {
    this.form.value.message = text ?? '';
  }

  get files(): CoreAttachment[] {
    return this.form.files;
  }
}
