// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';

import { keepTextsInPlace } from './translated-texts';

it.each<[string, (text: Text, translation: Element) => void]>([
  ['at once', (text, translation) => text.replaceWith(translation)],
  ['one after the other', (text, translation) => [text.before(translation), text.replaceWith()]],
])('a text that the browser has translated changes, moves and goes as before: %s', async (_, replace) => {
  const [text, end] = [new Text('0:59'), document.createComment('')];
  document.body.replaceChildren(text, end);
  keepTextsInPlace();
  const translate = async (): Promise<void> => {
    const translation = document.createElement('font');
    translation.textContent = 'translated';
    replace(text, translation);
    await Promise.resolve();
    expect(document.body.textContent).toBe('translated');
  };

  await translate();
  text.data = '0:58';
  await vi.waitFor(() => expect(document.body.textContent).toBe('0:58'));
  await translate();
  text.remove();
  end.after(text);
  expect(document.body.textContent).toBe('0:58');
  await translate();
  text.remove();
  expect(document.body.textContent).toBe('');
});
