import { Component, EventEmitter, Input, Output, forwardRef } from '@angular/core';
import { type AbstractControl, type ControlValueAccessor, NG_VALUE_ACCESSOR } from '@angular/forms';

/** Edits a text of the site, which is HTML. */
@Component({
  selector: 'core-rich-text-editor',
  templateUrl: 'rich-text-editor.html',
  providers: [{ provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => CoreRichTextEditorComponent), multi: true }],
})
export class CoreRichTextEditorComponent implements ControlValueAccessor {
  @Input() control?: AbstractControl | null;
  /** Ready text. */
  @Input() placeholder?: string | null = '';
  /** Name of the plain field that holds the text for the form around the editor. */
  @Input() name?: string | null;
  /** Who owns the files in the text. */
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  @Output() readonly contentChanged = new EventEmitter<string>();

  text = '';

  private onChange?: (text: string) => void;

  get value(): string {
    return this.control?.value ?? this.text;
  }

  clearText(): void {
    this.change('');
  }

  writeValue(text: string | null): void {
    this.text = text ?? '';
  }

  registerOnChange(onChange: (text: string) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(): void {
    // Follows with the editor.
  }

  protected change(text: string): void {
    this.text = text;
    this.control?.setValue(text);
    this.control?.markAsDirty();
    this.onChange?.(text);
    this.contentChanged.emit(text);
  }
}
