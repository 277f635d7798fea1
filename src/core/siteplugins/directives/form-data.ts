import type { CoreDomUtilsProvider } from '@providers/utils/dom';

/**
 * What stands in the form of that name. The same template may be on a page several times, as a block or in a list: the
 * nearest form counts.
 */
export function formData(domUtils: CoreDomUtilsProvider, element: HTMLElement, name?: string): Record<string, unknown> {
  const wanted = `form[name=${JSON.stringify(name ?? '')}]`;
  const form = name
    ? (element.closest<HTMLFormElement>(wanted) ??
      element.closest('core-compile-html')?.querySelector<HTMLFormElement>(wanted) ??
      (element.closest('.ion-page') ?? document).querySelector<HTMLFormElement>(wanted))
    : undefined;

  return form ? domUtils.getDataFromForm(form) : {};
}
