import { Injectable, NgZone, inject } from '@angular/core';

import { Breather } from '@providers/utils/breather';

import { SIGNS } from './mathematics-signs';

const OPTIONS = {
  delimiters: [
    { left: '$$', right: '$$', display: true },
    { left: '\\[', right: '\\]', display: true },
    { left: '\\(', right: '\\)', display: false },
  ],
  ignoredClasses: ['katex', 'nolink-math'],
  // A formula with a mistake shows as it was written, and none may grow beyond the page.
  throwOnError: false,
  strict: 'ignore' as const,
  maxSize: 20,
  maxExpand: 500,
};

/** Typesets the formulas of a text, written as `\(…\)`, `\[…\]` or `$$…$$`. */
@Injectable({ providedIn: 'root' })
export class CoreFilterMathematics {
  private readonly zone = inject(NgZone);
  private styles?: Promise<void>;

  async typeset(element: HTMLElement): Promise<void> {
    const holders = findHolders(element);
    if (!holders.length) {
      return;
    }
    const [{ default: render }] = await Promise.all([import('katex/contrib/auto-render'), this.loadStyles()]);

    await this.zone.runOutsideAngular(async () => {
      const breather = new Breather();
      for (const holder of holders) {
        render(holder, OPTIONS);
        // A browser that translates would take the letters for words.
        holder.querySelectorAll<HTMLElement>('.katex').forEach((formula) => (formula.translate = false));
        await breather.breathe();
      }
    });
  }

  /** Without them every formula would show twice, for the eye and for screen readers. */
  private loadStyles(): Promise<void> {
    this.styles ??= new Promise<void>((resolve, reject) => {
      const link = document.createElement('link');
      link.rel = 'stylesheet';
      link.href = 'assets/katex/katex.min.css';
      link.onload = () => resolve();
      link.onerror = () => {
        link.remove();
        this.styles = undefined;
        reject(new Error('The styles of formulas could not be loaded'));
      };
      document.head.append(link);
    });

    return this.styles;
  }
}

/** The elements in which formulas stand, so that each piece of work is a small one. */
function findHolders(element: HTMLElement): HTMLElement[] {
  const holders = new Set<HTMLElement>();
  const words = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (words.nextNode()) {
    const { data, parentElement } = words.currentNode as Text;
    if (SIGNS.test(data) && parentElement) {
      holders.add(parentElement);
    }
  }

  return [...holders];
}
