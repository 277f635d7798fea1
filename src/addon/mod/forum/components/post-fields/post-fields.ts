import { Component, EventEmitter, Input, Output, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import type { CoreAttachment } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModForumProvider } from '../../providers/forum';
import type { AddonModForumRecord } from '../../server';

let lastId = 0;

/**
 * What every form for a post asks: subject, message and files. What else a form asks stands below the message or, with
 * the attribute `advanced`, in the part that is closed at first.
 */
@Component({
  selector: 'addon-mod-forum-post-fields',
  imports: [CoreComponentsModule, CorePipesModule, FormsModule],
  templateUrl: 'post-fields.html',
  styleUrl: 'post-fields.scss',
})
export class AddonModForumPostFieldsComponent {
  /** The form's own record, changed in place. */
  @Input({ required: true }) data!: { subject: string; message: string | null; files: CoreAttachment[] };
  /** Ready text. */
  @Input() placeholder = inject(CoreTranslateProvider).instant('addon.mod_forum.replyplaceholder');
  @Input() component = AddonModForumProvider.COMPONENT;
  @Input() componentId?: number;
  @Input() forum?: Partial<AddonModForumRecord>;
  @Input() canCreateAttachments = true;
  /** The form has advanced fields of its own. */
  @Input() hasAdvancedFields = false;
  /** Files open that part until the user chooses. */
  @Input() advanced?: boolean;
  @Output() readonly advancedChange = new EventEmitter<boolean>();

  protected readonly uniqueId = ++lastId;
  private hadFiles = false;

  protected get takesFiles(): boolean {
    return this.canCreateAttachments && !!this.forum?.id && !!this.forum.maxattachments;
  }

  /** It stays open when the last file is deleted, since the way to add another one is there. */
  protected get isOpen(): boolean {
    this.hadFiles ||= this.data.files.length > 0;

    return this.advanced ?? this.hadFiles;
  }

  toggleAdvanced(): void {
    this.advancedChange.emit(!this.isOpen);
  }
}
