/*
 * Shows the file of a field, takes one in the form of an entry, and offers a plain text box in a
 * search. The stored value supplies the files for display, while the form supplies them for
 * editing, under the control's name. The picture builds on this and also works out an image
 * address whenever its inputs change, which may finish later than the change itself.
 */
import { Component, type OnChanges, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import type { CoreAttachment } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFileProvider } from '@providers/file';

import { AddonModDataProvider } from '../providers/data';
import { AddonModDataFieldBaseComponent } from './field-base';

/** A file of any type. */
@Component({
  selector: 'addon-mod-data-field-file',
  imports: [CoreComponentsModule, FormsModule],
  template: `@if (isShowOrListMode()) {
      <core-files alwaysDownload="true" [files]="files" [component]="component" [componentId]="database.coursemodule" />
    } @else if (mode === 'edit') {
      <core-attachments
        role="group"
        maxSubmissions="1"
        [attr.name]="control"
        [attr.aria-label]="field.name"
        [files]="files"
        [maxSize]="field.maxbytes"
        [required]="isRequired"
        [component]="component"
        [componentId]="database.coursemodule"
      />
    } @else {
      <input
        type="text"
        class="core-input"
        [attr.name]="control"
        [attr.aria-label]="field.name"
        [placeholder]="field.name"
        [(ngModel)]="values[control]"
      />
    }`,
})
export class AddonModDataFieldFileComponent extends AddonModDataFieldBaseComponent {
  readonly component = AddonModDataProvider.COMPONENT;

  get files(): CoreAttachment[] {
    // The form has filesOf only while an entry is edited. The search branch of the template
    // doesn't read the files, so it gets by without.
    return this.isShowOrListMode() ? (this.value?.files ?? []) : this.form!.filesOf!(this.control);
  }
}

/** A picture, which leads to its entry in a list. */
@Component({
  selector: 'addon-mod-data-field-picture',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, FormsModule],
  templateUrl: 'picture.html',
  styleUrl: 'picture.scss',
})
export class AddonModDataFieldPictureComponent extends AddonModDataFieldFileComponent implements OnChanges {
  imageUrl = '';

  private readonly fileProvider = inject(CoreFileProvider);

  get title(): string {
    return this.value?.content1 ?? '';
  }

  /**
   * Needs a value, so it can't be read where there is no stored content.
   */
  get entryId(): number {
    return this.value!.recordid;
  }

  async ngOnChanges(): Promise<void> {
    const { value } = this;
    // Only the first file counts. One with a name is looked up on the device, and a failed lookup
    // gives an empty address; otherwise its fileurl is used, or "" if there is none.
    const [file]: CoreAttachment[] = value?.files ?? [];
    // One that waits lies on the device.
    const address = file?.name
      ? await this.fileProvider.getFile(file.fullPath!).then(
          (entry) => entry.toURL(),
          () => '',
        )
      : (file?.fileurl ?? '');
    // The lookup may end after another value has been set. If entry A's file resolves once B is
    // shown, A's address is dropped instead of replacing B's.
    if (value === this.value) {
      this.imageUrl = address;
    }
  }
}
