import type { Injector } from '@angular/core';
import { BlobWriter, TextReader, ZipWriter } from '@zip.js/zip.js';
import { beforeEach, describe, expect, it } from 'vitest';

import { CoreFileErrorCode } from '@classes/errors';
import { WebFiles } from '@platform/files/web-files';
import { File as DeviceFiles } from '@platform/plugins';

import type { MemoryFiles } from '../testing/memory-files';
import { createServices } from '../testing/services';
import { CoreFileProvider } from './file';

describe('CoreFileProvider', () => {
  let services: Injector;
  let file: CoreFileProvider;

  beforeEach(() => {
    services = createServices();
    file = services.get(CoreFileProvider);
  });

  it('writes whole files with their folders, and leaves nothing of a longer one', async () => {
    const entry = await file.writeFile('a/b/notes.json', '{"text": "a long one"}');
    await file.writeFile('a/b/notes.json', '{"n": 1}');

    expect(entry).toMatchObject({ name: 'notes.json', isFile: true, fullPath: '/a/b/notes.json' });
    expect(await file.readFile('a/b/notes.json', CoreFileProvider.FORMATJSON)).toEqual({ n: 1 });
    expect(await file.readFile(entry.fullPath)).toBe('{"n": 1}');
    expect(await file.readFile(entry.toURL())).toBe('{"n": 1}');

    await file.appendFile('a/b/log.txt', 'one');
    await file.appendFile('a/b/log.txt', ' two');
    expect(await file.readFile('a/b/log.txt')).toBe('one two');
    await file.writeFile('a/b/log.txt', 'no JSON');
    await expect(file.readFile('a/b/log.txt', CoreFileProvider.FORMATJSON)).rejects.toBeDefined();
  });

  it('writes into folders that others make or remove at the same time', async () => {
    const missing = { code: CoreFileErrorCode.NotFound };
    for (let delay = 0; delay < 80; delay++) {
      const first = file.writeFile('new/deep/one', '1');
      for (let step = 0; step < delay; step++) {
        await Promise.resolve();
      }
      await Promise.all([first, file.writeFile('new/deep/two', '2')]);

      const looking = file.getDir('new/deep').catch(() => undefined);
      await file.removeDir('new');
      await looking;
      await expect(file.getDir('new/deep')).rejects.toMatchObject(missing);
    }
  });

  it('finds files whose names need an encoding in addresses', async () => {
    const name = 'Übung 50% #1? (neu).txt';
    const entry = await file.writeFile(`weiß & rot/${name}`, 'da');

    expect(new URL(entry.toURL()).hash + new URL(entry.toURL()).search).toBe('');
    expect((await file.getFile(entry.toURL())).name).toBe(name);
    expect((await file.getFile(`${file.getBasePathInstant()}weiß & rot/${name}`)).name).toBe(name);
    expect((await file.getDirectoryContents('weiß & rot')).map((found) => found.name)).toEqual([name]);
  });

  it('says of what is missing that it was not found', async () => {
    const missing = { code: CoreFileErrorCode.NotFound };
    for (const attempt of [
      file.readFile('no'),
      file.getFile('no/file'),
      file.getFileSize('no'),
      file.getDirectoryContents('no'),
      file.getFolderSize('no'),
      file.removeFile('no'),
      file.removeDir('no'),
      file.moveFile('no', 'yes'),
      file.moveDir('no', 'yes'),
    ]) {
      await expect(attempt).rejects.toMatchObject(missing);
    }
    await file.clearTmpFolder();
    await expect(file.getFile('../databases')).rejects.toMatchObject({ code: CoreFileErrorCode.Security });
  });

  it('moves, copies, measures and removes folders with all that is in them', async () => {
    await file.writeFile('from/ten', '0123456789');
    await file.writeFile('from/deep/er/five', '01234');
    await file.createDir('from/empty');
    expect(await file.getFolderSize('from')).toBe(15);
    expect(await file.getFolderSize('from/empty')).toBe(0);

    await file.moveDir('from', 'new/place/to');
    await expect(file.getDir('from')).rejects.toMatchObject({ code: CoreFileErrorCode.NotFound });
    expect(await file.getFolderSize('new/place/to')).toBe(15);
    await file.moveDir('new/place/to', 'new/to', true);
    expect(await file.readFile('new/to/deep/er/five')).toBe('01234');

    const moved = await file.moveFile('new/to/ten', 'new/to/zehn');
    expect(moved.name).toBe('zehn');
    await file.copyFile('new/to/zehn', 'other/copy');
    expect(await file.getUniqueNameInFolder('other', 'copy')).toBe('copy (1)');
    await file.removeDir('new');
    await expect(file.getDir('new')).rejects.toBeDefined();
  });

  it('lists folders that come in several batches', async () => {
    await Promise.all(Array.from({ length: 250 }, (_, index) => file.writeFile(`many/${index}`, 'x')));

    expect(await file.getDirectoryContents('many')).toHaveLength(250);
    expect(await file.getFolderSize('many')).toBe(250);
  });

  describe('unzipFile', () => {
    const pack = async (files: Record<string, string>): Promise<void> => {
      const writer = new ZipWriter(new BlobWriter());
      for (const [name, text] of Object.entries(files)) {
        await writer.add(name, new TextReader(text));
      }
      await file.writeFile('package.zip', await writer.close());
    };

    it('keeps the folders of the archive', async () => {
      const text = 'x'.repeat(9_000_000);
      await pack({ 'index.html': 'start', 'deep/er/page.html': 'page', 'large.txt': text, 'empty/': '' });
      const archive = await file.getFile('package.zip');
      await file.unzipFile(archive.toURL(), 'tmp/new/unpacked');

      expect(await file.readFile('tmp/new/unpacked/deep/er/page.html')).toBe('page');
      expect((await file.readFile('tmp/new/unpacked/large.txt')) === text).toBe(true);
      expect(await file.getDirectoryContents('tmp/new/unpacked/empty')).toEqual([]);
    });

    it.each([['../outside.txt'], ['/outside.txt'], ['a\\..\\..\\outside.txt']])('refuses "%s"', async (name) => {
      await pack({ [name]: 'evil' });

      await expect(file.unzipFile('package.zip', 'tmp/unpacked')).rejects.toThrow(/unsafe/i);
      expect((await file.getDirectoryContents('')).map((entry) => entry.name).sort()).toEqual(['package.zip', 'tmp']);
    });

    it('refuses what is no archive, and what does not fit', async () => {
      await file.writeFile('package.zip', 'not at all');
      await expect(file.unzipFile('package.zip', 'tmp/unpacked')).rejects.toThrow(/format/i);

      await pack({ 'bomb.txt': 'x'.repeat(5_000_000) });
      (services.get(WebFiles) as MemoryFiles).disk.space = 1_000_000;
      await expect(file.unzipFile('package.zip', 'tmp/unpacked')).rejects.toMatchObject({
        code: CoreFileErrorCode.QuotaExceeded,
      });
      expect(await file.getFolderSize('tmp/unpacked')).toBe(0);
    });
  });
});

describe("the stand-in for the device's files", () => {
  it('keeps the rules of the plugin for what is there already and for what is of the other kind', async () => {
    const services = createServices();
    const device = services.get(DeviceFiles);
    const root = device.dataDirectory;
    await device.createDir(root, 'folder', false);
    await device.writeFile(root, 'file', 'one');
    const wrongType = { code: CoreFileErrorCode.WrongType };

    await expect(device.createDir(root, 'folder', false)).rejects.toMatchObject({ code: CoreFileErrorCode.PathExists });
    await expect(device.writeFile(root, 'file', 'two')).rejects.toMatchObject({ code: CoreFileErrorCode.PathExists });
    await expect(device.writeFile(root, 'none', 'two', { append: true })).rejects.toMatchObject({
      code: CoreFileErrorCode.NotFound,
    });
    await expect(device.checkFile(root, 'folder')).rejects.toMatchObject({
      ...wrongType,
      message: 'input is not a file',
    });
    await expect(device.createFile(`${root}file`, 'x', true)).rejects.toMatchObject({
      ...wrongType,
      message: 'input is not a directory',
    });

    await device.writeFile(root, 'file', ' and two', { append: true });
    expect(await device.readAsText(root, 'file')).toBe('one and two');
    await device.copyFile(root, 'file', `${root}folder`, 'a%20copy');
    await device.moveFile(`${root}folder`, 'a copy', root, undefined as never);
    expect(await device.checkFile(root, 'a copy')).toBe(true);
  });
});
