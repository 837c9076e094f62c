/*
 * Checks which link texts `isFalseText` takes for naming another host than the one their address
 * leads to. Each row holds the answer, one address and several texts that all have to get this
 * answer.
 */
import { expect, test } from 'vitest';
import { isFalseText } from './link_text';

const ENEMY = 'http://enemy.example/?s=hunter2';

// A dot alone doesn't make a host: `bun.sh` counts as one, but `README.md` and `1.2.3` don't.
test.each<[isFalse: boolean, address: string, ...texts: string[]]>([
  [
    true,
    ENEMY,
    'https://nginx.org/x',
    'nginx.org',
    'see www.nginx.org/en, please',
    'ng\u200Binx.org',
    'nginx․org',
  ],
  [
    true,
    ENEMY,
    'https://localhost/',
    '10.0.0.5',
    'ssh://me@web:22',
    'bun.sh',
    'me@nginx.org',
    '\u202Egro.xnign',
  ],
  [true, 'mailto:me@enemy.example', 'me@nginx.org'],
  [
    false,
    'https://nginx.org/en/docs/',
    'nginx.org',
    'the docs',
    'http://www.nginx.org/download/a.com',
    'NGINX.org',
  ],
  [false, 'https://example.com/src/README.md', 'README.md', 'nginx.conf', 'Node.js', 'systemd.exec', '1.2.3'],
  [false, 'https://xn--fsqu00a.xn--fiqs8s/', 'https://例子.中国/', '例子.中国'],
  [false, 'mailto:me@example.com', 'me@example.com'],
  [false, 'docs/page.md', 'nginx.org'],
])('whether another host is named (%s) than the one of %s', (isFalse, address, ...texts) => {
  // Collects the texts with a wrong answer, so that a failure shows which ones they are.
  expect(texts.filter((text) => isFalseText(text, address) !== isFalse)).toEqual([]);
});
