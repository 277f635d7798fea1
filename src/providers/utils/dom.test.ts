// @vitest-environment jsdom
import { describe, expect, it, vi } from 'vitest';

import { CoreCanceledError, CoreFileErrorCode, CoreWSError } from '@classes/errors';
import { FileSystemError } from '@platform/files/file-error';

import { createServices } from '../../testing/services';
import { CoreDialogs } from './dialogs';
import { CoreDomUtilsProvider } from './dom';
import { CoreUtilsProvider } from './utils';

function createDomUtils(answer?: Record<string, unknown>) {
  const dialogs = { ask: vi.fn(async () => answer), showToast: vi.fn(), showLoading: vi.fn(() => vi.fn()) };
  const injector = createServices([
    { provide: CoreDialogs, useValue: dialogs },
    { provide: CoreDomUtilsProvider, useClass: CoreDomUtilsProvider, deps: [] },
  ]);

  return { dialogs, domUtils: injector.get(CoreDomUtilsProvider), utils: injector.get(CoreUtilsProvider) };
}

describe('an error', () => {
  it.each([
    ['a ready text, also one that looks like a key', 'core.error', 'core.error'],
    ['an error of the site', new CoreWSError('nopermissions', 'You may not do this.'), 'You may not do this.'],
    ['one with a code of any name', new CoreWSError('constructor', 'No.'), 'No.'],
    ['a record with a message', { message: 'No.' }, 'No.'],
    ['a fault of the application', new TypeError('x is undefined'), 'core.whoops'],
    [
      'code that a page could not load',
      Object.assign(new TypeError('Failed to fetch'), { errorcode: 'scriptunreachable' }),
      'core.networkerrormsg',
    ],
    ['a full disk', new FileSystemError(CoreFileErrorCode.QuotaExceeded), 'core.errordiskfull'],
    ['a file that a device misses', { code: 1, message: 'NOT_FOUND_ERR' }, 'core.whoops'],
    [
      'a text of the site with markup',
      new CoreWSError('closed', '<p>Closed &amp; full.<br>See <b>a &lt; b</b></p>'),
      'Closed & full.\nSee a < b',
    ],
    ['nothing', undefined, undefined],
  ])('that is %s', (_, error, text) => {
    const { dialogs, domUtils } = createDomUtils();
    domUtils.showErrorModal(error);
    expect(dialogs.ask.mock.calls.map(([options]: any) => options.message)).toEqual(text ? [text] : []);
  });

  it('that the user knows already is silent, whatever a screen adds to it', () => {
    const { dialogs, domUtils, utils } = createDomUtils();
    const announced = Object.assign(new CoreWSError('invalidtoken', 'Sign in again.'), { announced: true });

    for (const error of [new CoreCanceledError('x'), announced]) {
      domUtils.showErrorModal(error);
      domUtils.showErrorModalDefault(error, 'default');
      domUtils.showErrorModal(utils.addDataNotDownloadedError(error, 'default'));
    }
    expect(dialogs.ask).not.toHaveBeenCalled();
    domUtils.showErrorModal(utils.addDataNotDownloadedError(null, 'No pages'));
    expect(dialogs.ask).toHaveBeenCalledWith(
      expect.objectContaining({ message: expect.stringMatching(/^No pages\n\n./) }),
    );
  });

  it.each([
    [null, 'default'],
    [{ message: '' }, 'default'],
    ['own', 'own'],
  ])('%s says the default text only where it has none of its own', (error, text) => {
    const { dialogs, domUtils } = createDomUtils();
    domUtils.showErrorModalDefault(error, 'default');
    expect(dialogs.ask.mock.calls.map(([options]: any) => options.message)).toEqual([text]);
  });
});

it('the same message is not shown twice at a time', async () => {
  const { dialogs, domUtils } = createDomUtils();
  domUtils.showErrorModal('No connection.');
  domUtils.showErrorModal('No connection.');
  domUtils.showErrorModal('Something else.');
  expect(dialogs.ask).toHaveBeenCalledTimes(2);
  await new Promise((resolve) => setTimeout(resolve));
  domUtils.showErrorModal('No connection.');
  expect(dialogs.ask).toHaveBeenCalledTimes(3);
});

it('a question rejects with the cancellation value unless it is accepted', async () => {
  await expect(createDomUtils().domUtils.showConfirm('Sure?')).rejects.toBeInstanceOf(CoreCanceledError);
  await expect(createDomUtils({}).domUtils.showConfirm('Sure?')).resolves.toBeUndefined();
});

it('asks before downloads that are large or of unknown size', async () => {
  const { dialogs, domUtils } = createDomUtils({});
  await domUtils.confirmDownloadSize({ size: 1000, total: true });
  expect(dialogs.ask).not.toHaveBeenCalled();
  await domUtils.confirmDownloadSize({ size: 1000, total: false });
  await domUtils.confirmDownloadSize({ size: 30 * 1048576, total: true });
  expect(dialogs.ask).toHaveBeenCalledTimes(2);
});

it('reads what stands in a form', () => {
  const { domUtils } = createDomUtils();
  const form = document.createElement('form');
  form.innerHTML = `<fieldset name="group"><input name="text" value="a"><input type="hidden" name="statement" value=""></fieldset>
    <input type="checkbox" name="box" value="1" checked><input type="radio" name="choice" value="1"><input type="radio" name="choice" value="2" checked>
    <select name="many" multiple><option selected>x</option><option>y</option><option selected>z</option></select>
    <textarea name="answer" hidden><p>b</p></textarea><input value="nameless"><button name="send">Send</button>`;

  expect(domUtils.getDataFromForm(form)).toEqual({
    text: 'a',
    statement: '',
    box: true,
    choice: '2',
    many: ['x', 'z'],
    answer: '<p>b</p>',
  });
});

it('finds and removes parts of markup without running it', async () => {
  const { domUtils } = createDomUtils();
  const element = domUtils.convertToElement('<div class="qtext"></div><img src="x" onerror="fail()">');

  expect(domUtils.getContentsOfElement(element, '.qtext')).toBe('');
  expect(domUtils.getContentsOfElement(element, '.none')).toBeUndefined();
  expect(domUtils.removeElementFromHtml('<p>a<i class="help">b</i></p>', '.help')).toBe('<p>a</p>');
  await domUtils.waitForImages(element);
});

it('leads to the field that is wrong, and not to the form around it', () => {
  const { domUtils } = createDomUtils();
  const page = document.createElement('div');
  page.innerHTML = '<form class="ng-invalid"><input class="ng-valid"><input id="wrong" class="ng-invalid"></form>';
  const scrolled = vi.fn();
  page.querySelectorAll<HTMLElement>('*').forEach((element) => (element.scrollIntoView = () => scrolled(element.id)));

  expect(domUtils.scrollToInputError(page)).toBe(true);
  expect(scrolled).toHaveBeenCalledExactlyOnceWith('wrong');
  page.querySelector('#wrong')!.className = 'ng-valid';
  page.firstElementChild!.className = 'ng-valid';
  expect(domUtils.scrollToInputError(page)).toBe(false);
});
