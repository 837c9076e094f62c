/*
 * Checks the labels for each platform; `other` has no modifiers of its own and shows the fallback
 * to the standard ones, with `Win` for `meta`.
 */
import { expect, test } from 'vitest';
import { keyCaps } from './key_caps';

test.each([
  ['meta+KeyT', 'darwin', '⌘ T'],
  ['ctrl+alt+meta+shift+Minus', 'darwin', '⌃ ⌥ ⌘ ⇧ −'],
  ['ctrl+shift+Equal', 'win32', 'Ctrl Shift ='],
  ['alt+meta+Digit9', 'linux', 'Alt Super 9'],
  ['meta+Numpad0', 'other', 'Win 0'],
  ['F12', 'linux', 'F12'],
  ['ctrl+Backslash', 'linux', 'Ctrl \\'],
])('%s on %s stands on the keys %s', (binding, platform, caps) => {
  expect(keyCaps(binding, platform).join(' ')).toBe(caps);
});
