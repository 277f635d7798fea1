import { Component } from '@angular/core';
import { FormControl } from '@angular/forms';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreQuestionBaseComponent } from '@core/question/classes/base-question-component';
import { CoreQuestionComponentsModule } from '.@core/question/components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { nameInUrl } from '@providers/filepool/identity';

declare module '@core/question/server' {
  interface CoreQuestionRecord {
    /** Missing when the answer can't be changed any more. */
    textarea?: { name: string; text: string };
    formatInput?: { name: string; value: string };
    isPlainText?: boolean;
    isMonospaced?: boolean;
    /** Files stand in the text, which the application can't send. */
    hasDraftFiles?: boolean;
    allowsAttachments?: boolean;
    attachments?: CoreSiteFile[];
    /** Markup. */
    answer?: string;
  }
}

/** A question that is answered in the user's own words, and marked by a teacher. */
@Component({
  selector: 'addon-qtype-essay',
  imports: [CoreComponentsModule, CorePipesModule, CoreQuestionComponentsModule],
  templateUrl: 'essay.html',
})
export class AddonQtypeEssayComponent extends CoreQuestionBaseComponent {
  formControl = new FormControl('');

  constructor() {
    super('AddonQtypeEssayComponent');
  }

  protected prepare(element: HTMLElement): boolean {
    const { question } = this;
    const area = element.querySelector<HTMLTextAreaElement>('.answer textarea');
    const textarea = area?.readOnly || area?.disabled ? undefined : area;
    const format = element.querySelector<HTMLInputElement>('.answer input[type="hidden"][name$="answerformat"]');
    const response = element.querySelector('.answer .response');
    const attachments = element.querySelector('.attachments');
    const { classList } = area ?? response ?? {};

    question.textarea = textarea ? { name: textarea.name, text: textarea.value } : undefined;
    question.formatInput = format ? { name: format.name, value: format.value } : undefined;
    question.isMonospaced = !!classList?.contains('monospaced');
    question.isPlainText = question.isMonospaced || !!classList?.contains('plain');
    // A picture that was pasted from a course lies there, and stays.
    question.hasDraftFiles = !question.isPlainText && /draftfile|pluginfile:/i.test(textarea?.value ?? '');
    question.allowsAttachments = !!attachments && this.questionHelper.getPrefix(question) !== undefined;
    question.attachments = Array.from(attachments?.querySelectorAll('a') ?? [], ({ href, textContent }) => ({
      fileurl: href,
      filename: textContent?.trim() || nameInUrl(href),
    }));
    question.answer =
      area && !textarea ? this.readClosed(area, !!question.isPlainText) : (response?.innerHTML.trim() ?? '');
    this.formControl.setValue(question.textarea?.text ?? '');

    return !!(area ?? response ?? attachments);
  }

  /** The answer's text, where the site shows it in a box that takes nothing more. */
  private readClosed({ value }: HTMLTextAreaElement, isPlainText: boolean): string {
    return isPlainText || !/<[a-z]/i.test(value) ? this.textUtils.typedToHtml(value) : value;
  }
}
