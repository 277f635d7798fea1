import { expect, galleryTest as test } from '../../testing/e2e';

const TEXTS = [
  '',
  'one\ntwo\n\nthree',
  '<p>Roses<br>violets</p><p>sugar<br><b>and so<br>are</b> you</p>',
  'loose line<br>and <i>another</i><p>para</p>tail',
  '<h3>Tides</h3>\n<p>See <a href="https://example.org">this</a></p><ol><li>a<ul><li>b</li></ul></li><li>c</li></ol>',
  '<ul><li><p>first</p><p>second</p></li><li>third</li></ul>',
  '<section>sec<br>tion</section><!-- note --><p><span style="color: red">red<br>and</span> <code>x</code></p>',
  '<table><tbody><tr><td>c1</td><td>c2</td></tr></tbody></table><blockquote><p>quo</p><p>ted</p></blockquote>',
];
const PASTED = ['<b>R</b>', '<p>S</p><p>T</p>', '<h2>U</h2><p>V</p>', '<ul><li>Y</li><li>Z</li></ul>'];
const WALKS = 150;

test('whatever somebody does in the editor, the letters stay in their order, and everything can be undone', async ({
  app,
  open,
}) => {
  await app.setViewportSize({ width: 1280, height: 800 });
  await open('Form');
  await app.getByRole('textbox', { name: 'Your answer' }).click();
  const faults = await app.evaluate(walk, { texts: TEXTS, pasted: PASTED, walks: WALKS });
  expect(faults).toEqual([]);
});

test('who writes a heading anew leaves the line below it alone, and can look at the source in between', async ({
  app,
  open,
}) => {
  await open('Form');
  const editor = app.getByRole('textbox', { name: 'Your answer' });
  const sourceButton = app.getByRole('button', { name: 'HTML source' }).first();
  await editor.click();
  await app.keyboard.type('Tides');
  await app.getByRole('button', { name: 'Heading', exact: true }).first().click();
  await app.keyboard.press('Enter');
  await app.keyboard.type('Twice a day');
  await editor.getByRole('heading').click({ clickCount: 3 });
  await app.keyboard.insertText('Waves');

  await sourceButton.click();
  await expect(editor).toHaveValue('<h2>Waves</h2><p>Twice a day</p>');
  await sourceButton.click();
  await app.keyboard.press('Backspace');
  await expect(editor.getByRole('heading')).toHaveText('Wave');
  await app.keyboard.press('ControlOrMeta+z');
  await app.keyboard.press('ControlOrMeta+z');
  await expect(editor.getByRole('heading')).toHaveText('Tides');

  // What was written a moment before a slip comes back, too.
  await app.keyboard.insertText('Currents');
  await app.keyboard.press('ControlOrMeta+a');
  await app.keyboard.press('x');
  await app.keyboard.press('ControlOrMeta+z');
  await expect(editor.getByRole('heading')).toHaveText('Currents');

  // Phones write word by word, and so does whoever writes Chinese.
  const keyboard = await app.context().newCDPSession(app);
  await app.keyboard.press('End');
  for (const text of [' a', ' al', ' all']) {
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }
  await keyboard.send('Input.insertText', { text: ' always' });
  await expect(editor).toHaveText('CurrentsTwice a day always');
  await app.keyboard.press('ControlOrMeta+z');
  await expect(editor).toHaveText('CurrentsTwice a day');
});

test('who adds to a list from the site goes on where they are', async ({ app, open }) => {
  await open('Form');
  const editor = app.getByRole('textbox', { name: 'Your answer' });
  const button = (name: string) => app.getByRole('button', { name }).first();
  await button('HTML source').click();
  await editor.fill('<p>We need</p>\n<ul>\n<li>a glass</li>\n<li>two spoons</li>\n</ul>');
  await button('HTML source').click();

  await editor.getByText('We need').click();
  await app.keyboard.press('End');
  await app.keyboard.press('Enter');
  await button('Bulleted list').click();
  await app.keyboard.type('a bowl');
  await editor.getByText('a glass').click();
  await app.keyboard.press('End');
  await button('Numbered list').click();
  await app.keyboard.type(' of water');
  await expect(editor.getByRole('listitem')).toHaveText(['a bowl', 'a glass of water', 'two spoons']);
});

/** Runs in the page: the way of a key from here takes longer than what it does. */
async function walk({ texts, pasted, walks }: { texts: string[]; pasted: string[]; walks: number }): Promise<string[]> {
  const editor = document.querySelector('core-rich-text-editor')!;
  const area = editor.querySelector<HTMLElement>('[contenteditable]')!;
  const source = editor.querySelector('textarea')!;
  const buttons = Array.from(editor.querySelectorAll<HTMLElement>('core-rich-text-toolbar [aria-pressed]'));
  const toSource = buttons.pop()!;
  const selection = getSelection()!;
  const faults: string[] = [];
  let seed = 1;
  const random = (below: number): number => (seed = (seed * 48271) % 2147483647) % below;
  const lettersOf = (text: string): string => text.replace(/\s/g, '');
  const lettersIn = (html: string): string =>
    lettersOf(new DOMParser().parseFromString(html, 'text/html').body.textContent);
  const countBefore = (node: Node, offset: number): number => {
    const range = document.createRange();
    range.setStart(area, 0);
    range.setEnd(node, offset);

    return lettersOf(`${range}`).length;
  };
  const somewhere = (): [Node, number] => {
    const nodes = document.createNodeIterator(area, NodeFilter.SHOW_TEXT);
    const places: [Node, number][] = [];
    for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
      places.push(
        ...Array.from({ length: node.textContent!.length + 1 }, (_, offset): [Node, number] => [node, offset]),
      );
    }

    return places[random(places.length)] ?? [area.firstChild!, 0];
  };
  const type = (inputType: string, command: string, text?: string): void => {
    if (area.dispatchEvent(new InputEvent('beforeinput', { inputType, bubbles: true, cancelable: true }))) {
      document.execCommand(command, false, text);
    }
  };
  const press = (key: string, shiftKey = false): unknown =>
    area.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, ctrlKey: true, bubbles: true }));
  const paste = (html: string): void => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/html', html);
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  };

  for (let i = 0; i < walks; i++) {
    const text = texts[random(texts.length)];
    toSource.click();
    source.value = text;
    source.dispatchEvent(new Event('input'));
    toSource.click();
    area.focus();
    const first = lettersOf(area.textContent);
    const steps = [text];

    for (let rest = 1 + random(6); rest > 0; rest--) {
      const anchor = somewhere();
      selection.setBaseAndExtent(...anchor, ...(random(2) ? anchor : somewhere()));
      const range = selection.getRangeAt(0);
      const start = countBefore(range.startContainer, range.startOffset);
      const end = countBefore(range.endContainer, range.endOffset);
      const before = lettersOf(area.textContent);
      const html = pasted[random(pasted.length)];
      const deed = random(6);
      const button = buttons[random(buttons.length)];
      const added = ['x', '', '', lettersIn(html)][deed];
      [
        () => type('insertText', 'insertText', 'x '),
        () => type('insertParagraph', 'insertParagraph'),
        () => type('deleteContentBackward', 'delete'),
        () => paste(html),
      ][deed]?.();
      if (added === undefined) {
        button.click();
      }
      steps.push(
        `${['x', 'Enter', 'Backspace', html][deed] ?? button.ariaLabel} at ${start}-${end}: ${area.innerHTML}`,
      );

      const isBackspace = deed === 2 && start === end;
      const expected =
        added === undefined ? before : before.slice(0, start - Number(isBackspace)) + added + before.slice(end);
      const found = lettersOf(area.textContent);
      // A space or the start of a line may have gone in place of a letter.
      if ((found !== expected && !(isBackspace && found === before)) || lettersIn(source.value) !== found) {
        faults.push([...steps, `sent as ${source.value}`].join('\n'));
        break;
      }
    }
    const last = lettersOf(area.textContent);
    steps.forEach(() => press('z'));
    const undone = lettersOf(area.textContent);
    steps.forEach(() => press('z', true));
    if (undone !== first || lettersOf(area.textContent) !== last) {
      faults.push([...steps, `undone to ${undone}, and again to ${area.innerHTML}`].join('\n'));
    }
  }

  return faults;
}
