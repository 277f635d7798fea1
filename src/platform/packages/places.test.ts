import { describe, expect, it } from 'vitest';

import { findPlace } from './places';

const APPLICATION = 'https://learn.example.org/app/';
const FOLDERS = {
  '': 'sites/1/h5p/island',
  'libraries/Text': 'sites/1/h5p/libraries/Text-1.2',
  player: 'assets/player',
};

const find = (path: string, isAddress = false): unknown => {
  try {
    return Object.values(findPlace({ path, isAddress }, FOLDERS, APPLICATION))[0];
  } catch {
    return undefined;
  }
};

describe('a package', () => {
  it.each([
    ['index.html', 'sites/1/h5p/island/index.html'],
    ['pictures/a b%2F.png', 'sites/1/h5p/island/pictures/a b%2F.png'],
    ['libraries/Text/text.js', 'sites/1/h5p/libraries/Text-1.2/text.js'],
    ['player/main.css', `${APPLICATION}assets/player/main.css`],
    ['constructor/a', 'sites/1/h5p/island/constructor/a'],
  ])('finds its own %s', (path, expected) => expect(find(path)).toBe(expected));

  it.each(['stored/sites/1/h5p/island/a%20b.js', 'assets/x/../player/main.css'])('finds it at %s as well', (path) =>
    expect(find(APPLICATION + path, true)).toMatch(/island\/a b\.js|assets\/player\/main\.css/),
  );

  it.each([
    '../other/index.html',
    'libraries/Text/../Other-1.0/a.js',
    'libraries/Text/../../../../2/filepool/a',
    'player/../../index.html',
    'player/../../stored/sites/2/a',
  ])('finds nothing at %s', (path) => expect(find(path)).toBeUndefined());

  it.each([
    'index.html',
    'assets/../stored/sites/2/a',
    'assets/%2e%2e/stored/sites/2/a',
    'stored/sites/2/a',
    'stored/sites/1/h5p/island-2/a',
    'stored/sites/1/h5p/island/../other/a',
    'stored/sites/1/h5p/island/..%2Fother/a',
    'stored/sites/1/h5p/island%2F..%2Fother/a',
    'stored/sites/1/h5p/libraries/Other-1.0/a.js',
    '../other/assets/a',
  ])('gets nothing from %s of the application', (path) => expect(find(APPLICATION + path, true)).toBeUndefined());
});
