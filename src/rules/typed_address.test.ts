/*
 * Checks how typed addresses and pasted `ssh` commands are split into host, user and port.
 * `readCommand` hands its target word to `readAddress`, so the first table covers the address
 * forms and the second one adds the handling of options.
 */
import { expect, test } from 'vitest';
import { hostAndPort, readAddress, readCommand } from './typed_address';

test.each([
  ['web.example.com', { host: 'web.example.com' }],
  ['ops@10.0.0.4', { host: '10.0.0.4', user: 'ops' }],
  ['ssh://ops@web:2222/', { host: 'web', user: 'ops', port: 2222 }],
  ['ftp://ops@web:2121/pub/a@b', { host: 'web', user: 'ops', port: 2121 }],
  ['me@corp.example@web:22', { host: 'web', user: 'me@corp.example', port: 22 }],
  ['2001:db8::22', { host: '2001:db8::22' }],
  ['root@fe80::1%eth0', { host: 'fe80::1%eth0', user: 'root' }],
  ['root@１２７。０。０．1：22', { host: '127.0.0.1', user: 'root', port: 22 }],
  ['root@[2001:db8::1]:2200', { host: '2001:db8::1', user: 'root', port: 2200 }],
])('%s', (typed, parts) => {
  expect(readAddress(typed)).toEqual(parts);
  // Joining and reading again must give the same host. For `2001:db8::22` this goes through
  // `[2001:db8::22]:22`, and without the brackets the port would become part of the address.
  expect(readAddress(hostAndPort(parts.host, 22))).toEqual({ host: parts.host, port: 22 });
});

// Options may follow the server, as `-p 2222` does in the first row. In the second, `-vi` ends in
// an option that takes the next word, `-p2222` carries its own value, and `uptime` ends the
// reading, so `-p 1` doesn't replace the port. `-tA` consists of flags without a value, which
// leaves the URL as the target. A lone `ssh` has no target, and `sshd.example.com` isn't the word
// `ssh`, so both give undefined.
test.each([
  ['ssh ops@web -p 2222', { host: 'web', user: 'ops', port: 2222 }],
  ['ssh -vi "my.pem" -p2222 -l ops web uptime -p 1', { host: 'web', user: 'ops', port: 2222 }],
  ['ssh -tA ssh://ops@web:2200', { host: 'web', user: 'ops', port: 2200 }],
  ['ssh', undefined],
  ['sshd.example.com', undefined],
])('%s', (typed, parts) => {
  expect(readCommand(typed)).toEqual(parts);
});
