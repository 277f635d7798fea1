// @vitest-environment jsdom
import { DestroyRef, ElementRef, Injector } from '@angular/core';
import { expect, test } from 'vitest';

import { PracticeSite } from '@site/server';

import { createSignedIn, inServices } from '../testing/services';
import { CoreFormDraft } from './form-draft';

test('a page that was left deletes nothing that a later one has kept', async () => {
  const site = await PracticeSite.start();
  const { services: parent } = await createSignedIn(site, 'mina', []);
  const providers = [
    { provide: ElementRef, useValue: new ElementRef(document.body) },
    { provide: DestroyRef, useValue: { onDestroy: () => undefined } },
  ];
  const services = Injector.create({ parent, providers });
  const open = () => inServices(services, () => new CoreFormDraft<string>([], true));
  const keep = (draft: CoreFormDraft<string>, text?: string): Promise<string | undefined> => {
    draft.set(text);
    document.dispatchEvent(new Event('visibilitychange'));

    return open().read();
  };

  const [left, later] = [open(), open()];
  await left.read();
  expect(await keep(left, 'Sent')).toBe('Sent');
  expect(await keep(left)).toBeUndefined();
  await later.read();
  expect(await keep(later, 'Half a')).toBe('Half a');
  expect(await keep(left)).toBe('Half a');
  await site.stop();
});
