import { expect, test } from 'vitest';
import { readAddress } from './typed_address';

test.each([
  ['web.example.com', { host: 'web.example.com' }],
  ['ops@10.0.0.4', { host: '10.0.0.4', user: 'ops' }],
  ['ssh://ops@web:2222/', { host: 'web', user: 'ops', port: 2222 }],
  ['me@corp.example@web:22', { host: 'web', user: 'me@corp.example', port: 22 }],
  ['2001:db8::22', { host: '2001:db8::22' }],
  ['root@fe80::1%eth0', { host: 'fe80::1%eth0', user: 'root' }],
  ['root@[2001:db8::1]:2200', { host: '2001:db8::1', user: 'root', port: 2200 }],
])('%s', (typed, parts) => {
  expect(readAddress(typed)).toEqual(parts);
});
