/*
 * Checks what `styleOf` finds in a text: first its indentation, then its comment sign.
 */
import { expect, test } from 'vitest';
import { styleOf } from './text_style';

// Tabs inside a line count only when no line begins with a tab or two blanks.
test.each<[text: string, written: string]>([
  ['', '    '],
  ['a:\n  b: 1\n', '  '],
  ['/*\n * A comment\n */\n{\n  "a": 1\n}', '  '],
  ['all:\n\tmake\n', '\t'],
  ['a\tb\nc\td\n', '\t'],
  ['def a():\n    b()  \t# why\n', '    '],
  ['func a() {\n\tb()\n\tc()\n}\n/*\n  Why\n*/', '\t'],
])('Tab goes on as the text is indented: %j', (text, written) => {
  const { usesTabs, tabSize } = styleOf('/a', text);
  expect(usesTabs ? '\t' : ' '.repeat(tabSize)).toBe(written);
});

// `php.ini` holds no comment, so its suffix decides; an empty `hosts` falls back to "#".
test.each<[path: string, text: string, sign: string]>([
  ['/etc/nginx/nginx.conf', 'user www-data;\n', '#'],
  ['/etc/hosts', '', '#'],
  ['/etc/php/php.ini', '[PHP]\n', ';'],
  ['/etc/php/fpm/pool.d/www.conf', '; Start a new pool\n[www]\n', ';'],
])('a comment in %s begins as others do there', (path, text, sign) => {
  expect(styleOf(path, text).commentSign).toBe(sign);
});
