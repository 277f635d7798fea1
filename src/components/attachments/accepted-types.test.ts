/*
 * Checks how a site's list of accepted files becomes MIME types for choosing and extensions for
 * showing.
 */
import { expect, it } from 'vitest';

import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

import { createServices, useKeysAsTexts } from '../../testing/services';
import { readAcceptedTypes } from './accepted-types';

// Entries are split at commas, semicolons and spaces and put in lower case. No type is known for
// xyz, so its extension stands among the types, while an asterisk gives empty lists, which means
// anything.
it.each([
  [undefined, [], []],
  ['*', [], []],
  ['.pdf, .PNG;xyz', ['application/pdf', 'image/png', '.xyz'], [{ extlist: '.pdf .png .xyz' }]],
  ['application/pdf', ['application/pdf'], [{ extlist: '.pdf' }]],
])('what a site accepts with %s is understood', (types, mimetypes, info) => {
  const services = createServices();
  useKeysAsTexts(services);

  expect(readAcceptedTypes(types, services.get(CoreMimetypeUtilsProvider))).toEqual({ mimetypes, info });
});

it('a group stands for all its types, under its name', () => {
  const services = createServices();
  useKeysAsTexts(services);
  const { mimetypes, info } = readAcceptedTypes('image', services.get(CoreMimetypeUtilsProvider));

  expect(mimetypes).toEqual(expect.arrayContaining(['image/png', 'image/jpeg']));
  expect(mimetypes).not.toContain('application/pdf');
  expect(info).toEqual([{ name: 'core.filetypes.image', extlist: expect.stringContaining('.png') }]);
});
