import { Clipboard } from '@platform/plugins';
import { Injectable } from '@angular/core';

/** The clipboard through the web view, which the desktop shell lets use it as well. */
@Injectable()
export class ClipboardMock extends Clipboard {
  override async copy(text: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      copyFromField(text);
    }
  }

  override paste(): Promise<string> {
    return navigator.clipboard.readText();
  }

  override clear(): Promise<void> {
    return this.copy('');
  }
}

/** Works where pages may not write to the clipboard by themselves, such as on sites without a safe connection. */
function copyFromField(text: string): void {
  const focused = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.style.cssText = 'position: fixed; opacity: 0';
  document.body.append(field);
  field.select();
  const copied = document.execCommand('copy');
  field.remove();
  (focused as HTMLElement | null)?.focus?.();

  if (!copied) {
    throw new Error('The text could not be copied');
  }
}
