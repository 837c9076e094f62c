import { expect, test } from 'vitest';
import { redactLogText } from './log_redaction';

const folders = { app: '/home/me/app/', home: '/home/me' };

test.each([
  ['-----BEGIN RSA PRIVATE KEY-----\nabc\n-----END RSA PRIVATE KEY----- after', '<redacted> after'],
  ['x -----begin private key-----\nabc', 'x <redacted>'],
  ['Authorization: Bearer abc.def, next', 'Authorization: <redacted> <redacted>, next'],
  [
    "password=\"two words\" token: abc} apiKey' = 'a\\'b' end",
    "password=<redacted> token: <redacted>} apiKey' = <redacted> end",
  ],
  ['password: , dbPassword="open', 'password: , dbPassword=<redacted>'],
  ["PASSWORD=abc plain=abc HOME_DIR='/a b' aFOO=1", '<env> plain=abc <env> aFOO=1'],
  ['see https://user:pw@host/a?b="x" or _ssh://h', 'see <url>"x" or _<url>'],
  ['ls failed Command failed: ls /secret\nout', 'ls failed <命令或数据已省略>'],
  ['code 1, STDERR : secret', 'code 1, <命令或数据已省略>'],
  ['/home/me/app/a.js (/HOME/ME) \\home\\me\\x /home/meet', '<app>/a.js (<user>) <user>\\x /home/meet'],
  ['a\x1b[31m\r\n\tb', 'a[31m\n\tb'],
  [`${'x'.repeat(8190)} password=secret`, `${'x'.repeat(8190)} p`],
])('%j', (text, expected) => {
  expect(redactLogText(text, folders)).toBe(expected);
});
