// @vitest-environment jsdom
import { beforeEach, describe, expect, it } from 'vitest';

import { storageAddress } from '@platform/files/entries';

import { createServices } from '../../testing/services';
import { CoreIframeUtilsProvider } from './iframe';

const SCHOOL = 'https://learn.example.org/school';

describe('a frame of a screen', () => {
  let utils: CoreIframeUtilsProvider;

  beforeEach(() => (utils = createServices().get(CoreIframeUtilsProvider)));

  it.each([
    ['a page elsewhere keeps to itself', 'https://example.org/a', ['allow-scripts', 'allow-same-origin']],
    ['so does one that only ends like a document', 'https://example.org/a.pdf', ['allow-scripts', 'allow-same-origin']],
    ['and a page of the site', `${SCHOOL}/page.html`, ['allow-scripts', 'allow-same-origin']],
    ['what lies beside the site', `${SCHOOL}/../a.pdf`, ['allow-scripts', 'allow-same-origin']],
    ['a page inside its own address', 'data:text/html,<script></script>', ['allow-scripts']],
    ["the application's own address", '/index.html', ['allow-scripts']],
    ['a stored page', 'stored:sites/1/packages/2/index.html', ['allow-same-origin']],
    ['a page that the site calls a film', `${SCHOOL}/pluginfile/a.mp4`, ['allow-scripts', 'allow-same-origin']],
    ['a stored document', 'stored:sites/1/filepool/a.pdf', undefined],
    ['nothing', '', undefined],
  ])('%s', (_, address, expected) => {
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'left from the page before');
    utils.prepareFrame(frame, address.replace('stored:', storageAddress()));

    const flags = frame.getAttribute('sandbox')?.split(' ');
    expect(flags?.filter((flag) => /^allow-(scripts|same-origin|top.*)$/.test(flag))).toEqual(expected);
  });
});
