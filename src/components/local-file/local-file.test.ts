// @vitest-environment jsdom
import { ChangeDetectorRef, ElementRef } from '@angular/core';
import { expect, test, vi } from 'vitest';

import { CoreFileProvider } from '@providers/file';

import { createServices, inServices } from '../../testing/services';
import { CoreLocalFileComponent } from './local-file';

test('a file that stored work may need stays as it is when its row is renamed and deleted', async () => {
  const services = createServices([
    { provide: ElementRef, useValue: new ElementRef(document.body) },
    { provide: ChangeDetectorRef, useValue: {} },
  ]);
  const files = services.get(CoreFileProvider);
  await files.writeFile('offline/1/notes.txt', 'My notes');
  const row = inServices(services, () => new CoreLocalFileComponent());
  row.file = { name: 'notes.txt', fullPath: 'offline/1/notes.txt', offline: true };
  // Nothing binds the inputs here, so the hook is called by hand. It only checks that the file key
  // is present, then takes name and extension from row.file; changeName needs that extension to
  // turn "sources" into "sources.txt".
  row.ngOnChanges({ file: {} as never });
  const [renamed, deleted] = [vi.fn(), vi.fn()];
  row.onRename.subscribe(renamed);
  row.onDelete.subscribe(deleted);

  await row.changeName('sources');
  const [{ file }] = renamed.mock.lastCall!;
  expect(file.name).toBe('sources.txt');
  expect(await files.readFile(file.fullPath)).toBe('My notes');

  // Renaming leaves row.file as it was, so this still concerns notes.txt: with offline set,
  // deleteFile emits onDelete without removing the stored copy.
  await row.deleteFile(new Event('click'));
  expect(deleted).toHaveBeenCalledOnce();
  expect(await files.readFile('offline/1/notes.txt')).toBe('My notes');
});
