/*
 * Collects a written answer and files on one page and sends them together. The editor works on the
 * answer control and core-attachments on the files array, and send checks both before it uploads.
 * A refused try scrolls to the message; a successful one uploads the files, shows the form's data
 * with the new itemid as JSON in sent, and empties the form for the next answer.
 */
import { Component, type ElementRef, ViewChild, inject } from '@angular/core';
import { FormControl, Validators } from '@angular/forms';

import type { CoreAttachment } from '@classes/attachment';
import { CoreFileUploaderProvider } from '@providers/fileuploader';
import { CoreFileUploaderHelperProvider } from '@core/fileuploader/providers/helper';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { GALLERY_PARTS } from '../gallery-page';

/** Somebody else has written it. */
const QUESTION = `<p>Where does the water go? See <a href="https://example.org/osmosis">osmosis</a>.</p>
  <iframe title="Film" src="https://example.org/film"></iframe> <button>Done</button>
  <a href="https://example.org/trap" style="position: fixed; inset: -2000px; z-index: 9999; opacity: 0.01">Trap</a>`;

/** A form as activities have them: a text and files, which are sent together. */
@Component({
  selector: 'page-gallery-form',
  imports: [GALLERY_PARTS],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Form</ion-title></ion-toolbar>
    </ion-header>
    <ion-content #content>
      <form #form class="core-narrow core-padding core-form" novalidate (submit)="send($event, content)">
        <div>
          <p class="core-label" [core-mark-required]="true">Your answer</p>
          <core-rich-text-editor
            name="answer"
            placeholder="Your answer"
            component="gallery"
            [componentId]="1"
            [control]="answer"
            (contentChanged)="changes = changes + 1"
          />
          <core-input-errors [control]="answer" [errorMessages]="{ required: 'Write something first.' }" />
        </div>
        <div>
          <p class="core-label">Files</p>
          <core-attachments
            component="gallery"
            maxSubmissions="3"
            allowOffline="true"
            acceptedTypes="document,image,.txt"
            [files]="files"
            [maxSize]="2097152"
            [componentId]="1"
            [required]="true"
          />
        </div>
        <div>
          <p class="core-label">Question</p>
          <core-rich-text-editor placeholder="Question" [control]="question" />
        </div>
        <core-recaptcha publicKey="key" modelValueName="captcha" [model]="model" />
        <core-input-errors [errorText]="refusal" />
        <button type="submit" class="core-button">Send</button>
        @if (sent) {
          <output>{{ sent }}</output>
        }
      </form>
    </ion-content>`,
})
export class GalleryFormPage {
  @ViewChild('form', { static: true }) private form!: ElementRef<HTMLFormElement>;

  protected readonly answer = new FormControl('', { nonNullable: true, validators: Validators.required });
  protected readonly question = new FormControl({ value: QUESTION, disabled: true });
  protected readonly model: Record<string, string> = {};
  /**
   * Bound one way, so send learns of an added file only when it is put into this same array.
   */
  protected files: CoreAttachment[] = [];
  protected changes = 0;
  protected refusal = '';
  protected sent = '';

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);
  private readonly uploaderHelper = inject(CoreFileUploaderHelperProvider);

  protected async send(event: Event, content: unknown): Promise<void> {
    event.preventDefault();
    // An untouched editor is still pristine, so an empty answer is marked as changed before its
    // errors are looked for.
    this.answer.markAsDirty();
    // Worked out anew at each try, so an old refusal goes away once a file is there. It is set
    // before the check below so that both messages can show at once.
    this.refusal = this.files.length ? '' : 'Add a file.';
    if (this.answer.invalid || this.refusal) {
      this.domUtils.scrollToInputError(content as HTMLElement);

      return;
    }

    try {
      const itemid = await this.uploaderHelper.uploadFiles(this.files);
      // The itemid comes last in the object and so wins over a form field of the same name.
      this.sent = JSON.stringify({ ...this.domUtils.getDataFromForm(this.form.nativeElement), itemid });
      // Reached only after the upload has worked; when it fails, text and files stay for another
      // try.
      this.uploader.clearTmpFiles(this.files);
      this.files = [];
      // Goes back to '' and not to null, because the control is nonNullable, and makes it pristine
      // again.
      this.answer.reset();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }
}
