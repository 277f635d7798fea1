import type { CoreDomUtilsProvider } from '@providers/utils/dom';

/** What stands in the form of that name, on the page of the element. */
export function formData(domUtils: CoreDomUtilsProvider, element: HTMLElement, name?: string): Record<string, unknown> {
  const page = element.closest('.ion-page') ?? document;
  const form = name ? page.querySelector<HTMLFormElement>(`form[name="${CSS.escape(name)}"]`) : null;

  return form ? domUtils.getDataFromForm(form) : {};
}
