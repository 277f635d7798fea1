/*
 * Checks how addresses and file names are read, written and opened. The tests for addresses and
 * file types call real providers from `createServices` and compare plain return values, so one
 * instance serves each of those groups. The tests for opening links replace the providers around
 * the opener with mocks, and judge it by which mock an address reaches: the handler inside the
 * application, the browser with or without signing in, or none at all.
 */
import { describe, expect, it, vi } from 'vitest';

import { createServices } from '../../testing/services';
import { CoreContentLinksHelperProvider } from '../content-links/helper';
import { CoreSiteBrowser } from '../site-browser';
import { CoreSiteFileOpener } from '../site-file-opener';
import { CoreSitesProvider } from '../sites';
import { CoreDomUtilsProvider } from './dom';
import { CoreLinkOpener } from './link-opener';
import { CoreMimetypeUtilsProvider } from './mimetype';
import { CoreUrlUtilsProvider, toWebAddress } from './url';
import { CoreUtilsProvider } from './utils';

describe('CoreUrlUtilsProvider', () => {
  const utils = createServices().get(CoreUrlUtilsProvider);

  // Parameters go before the fragment: with `?q=1#top`, `x=1` is joined by `&` and lands ahead of
  // `#top`. An undefined value is dropped, while `false` is written out. With nothing to add, even
  // a lone `?` stays.
  it.each([
    ['https://a.example', { x: 'a b', y: false }, 'https://a.example?x=a%20b&y=false'],
    ['https://a.example?q=1#top', { x: 1, none: undefined }, 'https://a.example?q=1&x=1#top'],
    ['https://a.example?', {}, 'https://a.example?'],
  ])('adds parameters to %s', (url, params, result) => expect(utils.addParamsToUrl(url, params)).toBe(result));

  it('writes flags as numbers when asked to', () => {
    expect(utils.addParamsToUrl('https://a.example', { frame: true, copyright: false }, undefined, true)).toBe(
      'https://a.example?frame=1&copyright=0',
    );
  });

  // The inner address has its own `?` and `&`. Unless they were encoded, `y=2` would be read back
  // as a second parameter of the outer address.
  it('reads parameters back, an address among them', () => {
    const inner = 'https://s.example/pluginfile/1/a b.h5p?x=1&y=2';
    expect(utils.extractUrlParams(utils.addParamsToUrl('https://s.example/embed', { url: inner }))).toEqual({
      url: inner,
    });
    expect([utils.extractUrlParams(''), utils.extractUrlParams(undefined)]).toEqual([{}, {}]);
  });

  it.each([
    [' www.a.example/x ', 'https://www.a.example/x'],
    ['a.example:8080/x', 'https://a.example:8080/x'],
    ['http://a.example', 'http://a.example'],
    ['mailto:mina@a.example', 'mailto:mina@a.example'],
    ['/course?id=3', '/course?id=3'],
    ['', ''],
  ])('leads from the typed address "%s" to "%s"', (typed, address) => expect(toWebAddress(typed)).toBe(address));

  // The marker counts in the path of a web address only, so neither a query that contains it nor a
  // `file:` address will do.
  it('knows files of sites from other addresses', () => {
    expect(
      [
        'https://s.example/pluginfile/2/a.png',
        'https://s.example/?x=/pluginfile/a.png',
        'file:///pluginfile/a.png',
        '',
      ].map((url) => utils.isPluginFileUrl(url)),
    ).toEqual([true, false, false, false]);
    expect(utils.removeProtocolAndWWW('https://www.a.example/b')).toBe('a.example/b');
    expect(utils.removeProtocolAndWWW('a.example/b')).toBe('a.example/b');
  });
});

describe('CoreMimetypeUtilsProvider', () => {
  const utils = createServices().get(CoreMimetypeUtilsProvider);

  // Each row holds name, MIME type, icon and embed type. The type decides where the name has no
  // extension, and its `codecs` part is ignored. A known extension needn't be embeddable, as
  // `tiff` shows, and a leading dot starts no extension.
  it.each([
    ['notes.PDF', undefined, 'pdf', undefined],
    ['photo.jpeg', undefined, 'jpeg', 'image'],
    ['talk.mp3', undefined, 'mp3', 'audio'],
    ['scan.tiff', undefined, 'tiff', undefined],
    ['lesson', 'video/mp4; codecs=avc1', 'mpeg', 'video'],
    ['thing.xyz', undefined, 'unknown', undefined],
    ['.htaccess', undefined, 'unknown', undefined],
  ])('knows the icon of %s and how it shows in a text', (name, mimetype, icon, embedType) => {
    expect(utils.getIconForFile(name, mimetype)).toBe(`assets/img/files/${icon}-64.png`);
    expect(utils.getEmbedTypeForFile(name, mimetype)).toBe(embedType);
  });

  it('takes only a known extension off a name', () => {
    // Only the last extension goes, so `a.b.h5p` keeps its inner dot. The `2` in `Version 1.2` is
    // no known extension and stays.
    expect(['a.b.h5p', 'Version 1.2', 'none'].map((name) => utils.removeExtension(name))).toEqual([
      'a.b',
      'Version 1.2',
      'none',
    ]);
  });

  it('keeps a name from becoming markup', () => {
    const markup = utils.getEmbedMarkupForFile({ filename: '"><script>.png', fileurl: 'https://s.example/a.png?a&b' });
    expect(markup).toBe(
      '<img src="https://s.example/a.png?a&amp;b" title="&quot;&gt;&lt;script&gt;.png" alt="&quot;&gt;&lt;script&gt;.png">',
    );
  });

  it('lists the types of a group', () => {
    expect(utils.getGroupMimeInfo('image', 'mimetypes')).toEqual(expect.arrayContaining(['image/png', 'image/jpeg']));
    expect(utils.getGroupMimeInfo('nothing', 'mimetypes')).toBeUndefined();
  });
});

describe('CoreLinkOpener', () => {
  // Builds fresh mocks for each test, so that call counts start at zero. `handleLink` answers
  // false by default, meaning that no page inside the application took the link.
  function setUp() {
    const site = {
      getURL: () => 'https://s.example',
      containsUrl: (url: string) => url.startsWith('https://s.example'),
      openInBrowserWithAutoLogin: vi.fn(async () => undefined),
    };
    const handleLink = vi.fn(async () => false);
    const openInBrowser = vi.fn();
    const services = createServices([
      { provide: CoreSitesProvider, useValue: { getCurrentSite: () => site, getCurrentSiteId: () => 'site' } },
      { provide: CoreContentLinksHelperProvider, useValue: { handleLink } },
      { provide: CoreSiteBrowser, useValue: {} },
      { provide: CoreSiteFileOpener, useValue: {} },
      { provide: CoreUtilsProvider, useValue: { openInBrowser } },
    ]);

    return {
      site,
      handleLink,
      openInBrowser,
      confirm: services.get(CoreDomUtilsProvider).showConfirm,
      opener: services.get(CoreLinkOpener),
    };
  }

  it.each(['tel:+49123', 'mailto:a@example.org', 'sms:1', 'geo:0,0?q=Osaka'])('hands %s to the system', async (url) => {
    const { opener, openInBrowser, confirm } = setUp();
    await opener.open(url);
    expect(openInBrowser).toHaveBeenCalledWith(url);
    expect(confirm).not.toHaveBeenCalled();
  });

  // Schemes are compared regardless of case, and after the blanks and line breaks that URL parsers
  // drop: ` \tjava\nscript:` still means `javascript:`. Refusing is silent, as `open` resolves
  // without asking the user, even with `capture` set.
  it.each([
    'file:///etc/passwd',
    'FILE://server/share/run.exe',
    ' \tjava\nscript:alert(1)',
    'data:text/html,x',
    'smb://server/share',
    'search-ms:query=x&crumb=location:\\\\server',
    'unsafe:javascript:alert(1)',
    'https://',
  ])('never opens %s', async (url) => {
    const { opener, openInBrowser, site, confirm } = setUp();
    await opener.open(url, { capture: true });
    expect(openInBrowser).not.toHaveBeenCalled();
    expect(confirm).not.toHaveBeenCalled();
    expect(site.openInBrowserWithAutoLogin).not.toHaveBeenCalled();
  });

  it('asks before another application opens', async () => {
    const { opener, openInBrowser, confirm } = setUp();
    // Only the first question is refused. The refusal reaches the caller as a rejection, and the
    // second attempt goes through, so one call in total proves that the first opened nothing.
    vi.mocked(confirm).mockRejectedValueOnce(new Error('no'));
    await expect(opener.open('zoomy://meeting')).rejects.toThrow('no');
    expect(openInBrowser).not.toHaveBeenCalled();
    await opener.open('zoomy://meeting');
    expect(openInBrowser).toHaveBeenCalledOnce();
  });

  // The three steps share their mocks, so the counts add up and the order matters.
  it('opens pages of the site inside the application first, and signs the user in elsewhere', async () => {
    const { opener, handleLink, site, openInBrowser } = setUp();
    await opener.open('/course/2', { capture: true });
    expect(handleLink).toHaveBeenCalledWith('https://s.example/course/2', undefined, undefined);
    expect(site.openInBrowserWithAutoLogin).toHaveBeenCalledWith('https://s.example/course/2');

    // This time the application takes the link, so the count for the browser stays at one from the
    // step before.
    handleLink.mockResolvedValueOnce(true);
    await opener.open('https://s.example/course/3', { capture: true });
    expect(site.openInBrowserWithAutoLogin).toHaveBeenCalledOnce();

    // Without `capture` the handler isn't asked, which leaves its count at two, and `autoLogin:
    // 'no'` leads to the plain browser even for an address of the site.
    await opener.open('https://s.example/help', { autoLogin: 'no' });
    expect(openInBrowser).toHaveBeenCalledWith('https://s.example/help');
    expect(handleLink).toHaveBeenCalledTimes(2);
  });
});
