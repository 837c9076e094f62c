/*
 * Sends browser shortcuts and mouse clicks to a bare window and checks that none opens a window,
 * zooms, reloads or changes text by itself. The keys go first to the page as a whole, then to two
 * fields where typing, copying and pasting must still work. The page logs the keys that nobody
 * took, and that list is compared at the end together with the window count and width.
 */
import { expect, test } from 'vitest';
import { openBareWindow } from './bare_window';

const PAGE = `<!doctype html>
<input id="field" style="position:fixed;top:200px;left:200px">
<input id="apart">
<script>
  // As a field in a list does, so that its keys aren't the list's.
  apart.addEventListener('keydown', (event) => event.stopPropagation());
  // The page sees every key, and may still take it.
  const keys = [];
  addEventListener('keydown', (event) => event.defaultPrevented || keys.push(event.key));
</script>`;

test('keys and clicks that the page leaves alone do nothing', async () => {
  const { display, evaluate, close } = await openBareWindow(PAGE);
  const xdotool = (...args: string[]) => display.run('xdotool', ...args);
  // Zooming changes `innerWidth`, so the width catches ctrl+plus and the wheel with ctrl held,
  // while the count catches new windows.
  const state = async () => ({
    windows: (await xdotool('search', '--onlyvisible', '--class', '.')).split('\n').length,
    width: await evaluate('innerWidth'),
  });
  // Until the page has the keyboard, keys are the browser's.
  await expect.poll(() => evaluate('document.hasFocus()')).toBe(true);
  const before = await state();
  const keys = [
    'ctrl+w',
    'ctrl+r',
    'F5',
    'ctrl+n',
    'ctrl+t',
    'ctrl+p',
    'ctrl+f',
    'ctrl+plus',
    'alt+Left',
    'F12',
    'ctrl+shift+Delete',
    'ctrl+shift+i',
  ];
  for (const key of keys) await xdotool('key', key);
  await evaluate('apart.focus()');
  // The x goes last: once it stands in the field, the shortcuts before it have been delivered and
  // left no text.
  for (const key of [...keys, 'x']) await xdotool('key', key);
  await expect.poll(() => evaluate('apart.value')).toBe('x');
  await xdotool('mousemove', '500', '500', 'click', '3', 'keydown', 'ctrl', 'click', '4', 'keyup', 'ctrl');
  await xdotool('mousemove', '230', '235', 'click', '1', 'type', 'ab');
  await xdotool('key', 'ctrl+a', 'ctrl+c', 'End', 'ctrl+v');
  await expect.poll(() => evaluate('field.value')).toBe('abab');
  // The selection is all of `abab`. Copied and pasted twice it makes 4 + 4 + 4 = 12 letters; had
  // ctrl+shift+c done nothing, the older `ab` would give 8.
  await xdotool('key', 'ctrl+shift+Left', 'ctrl+shift+c', 'End', 'ctrl+v', 'ctrl+shift+v');
  await expect.poll(() => evaluate('field.value')).toBe('ab'.repeat(6));
  await evaluate('field.blur()');
  await xdotool('key', 'ctrl+z', 'ctrl+shift+z', 'ctrl+y');
  expect(await evaluate('[field.value, document.activeElement.tagName]')).toEqual(['ab'.repeat(6), 'BODY']);
  // Still the same document, or it would have forgotten them.
  const seen = await evaluate('keys');
  expect(seen).toEqual(expect.arrayContaining(['w', 'r', 'F5', 'n', 't', 'p', 'f', '+', 'ArrowLeft', 'F12']));
  expect(await state()).toEqual(before);
  await close();
});
