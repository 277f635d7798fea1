import { File as FilePlugin } from '@awesome-cordova-plugins/file/ngx';
import { Platform } from '@ionic/angular/platform';
import { expect, it, vi } from 'vitest';

import { CoreFileErrorCode } from '@classes/errors';
import { FileSystemError } from '@platform/files/file-error';
import { CoreFileProvider } from '@providers/file';

import { createServices } from '../testing/services';
import { DeviceFile } from './device-file';
import { File } from './plugins';

const createOn = (system: 'android' | 'ios') =>
  createServices([
    { provide: File, useClass: DeviceFile, deps: [] },
    { provide: Platform, useValue: { is: (name: string) => name === system } },
  ]);

it.each([
  ['android', 2, 2048],
  ['ios', '2', 2],
  ['android', -1, Infinity],
] as const)('tells the free space of %s in bytes: %s is %s', async (system, told, bytes) => {
  vi.spyOn(FilePlugin.prototype, 'getFreeDiskSpace').mockResolvedValue(told as number);
  expect(await createOn(system).get(CoreFileProvider).getFreeSpace()).toBe(bytes);
});

it('copies over a file, also where the system refuses', async () => {
  const files = createOn('ios').get(File);
  const names = new Set(['old']);
  vi.spyOn(files, 'removeFile').mockImplementation(async (_, name) => void names.delete(name) as never);
  vi.spyOn(FilePlugin.prototype, 'copyFile').mockImplementation(async (_path, _name, _newPath, newName) => {
    if (names.has(newName)) {
      throw new FileSystemError(CoreFileErrorCode.PathExists);
    }

    return { name: newName } as never;
  });
  expect(await files.copyFile('a/', 'new', 'b/', 'old')).toEqual({ name: 'old' });
});
