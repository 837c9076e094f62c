import { expect, test, vi } from 'vitest';
import { isPublicWebAddress, normalizePublicWebUrl } from './public_address';

vi.mock('node:os', () => ({
  networkInterfaces: () => ({
    lo: [{ address: '::1', family: 'IPv6', internal: true }],
    eth0: [
      { address: '8.8.4.4', family: 'IPv4' },
      { address: '2a00:1450:1:2::5', family: 'IPv6' },
    ],
  }),
}));

const PUBLIC = [
  ...['8.8.8.8', '100.63.255.255', '100.128.0.1', '172.15.255.255', '172.32.0.1', '198.20.0.1'],
  ...['223.255.255.255', '2606:4700::1111', '::ffff:8.8.8.8', '::ffff:808:808', '64:ff9b::8.8.8.8'],
  ...['2002:808:808::1', '8.8.4.5', '2a00:1450:1:3::5'],
];
const CLOSED = [
  ...['0.0.0.0', '10.0.0.1', '100.64.0.1', '127.0.0.1', '169.254.169.254', '172.16.0.1', '172.31.255.255'],
  ...[
    '192.0.2.1',
    '192.0.200.1',
    '192.168.1.1',
    '198.18.0.1',
    '198.19.255.255',
    '224.0.0.1',
    '255.255.255.255',
  ],
  ...['::', '::1', 'fc00::1', 'fe80::1', 'fe80::1%eth0', 'fec0::1', 'ff02::1'],
  ...[
    '::ffff:10.0.0.1',
    '::ffff:a00:1',
    '::10.0.0.1',
    '::ffff:0:10.0.0.1',
    '64:ff9b::a00:1',
    '64:ff9b:1::808:808',
  ],
  ...['2002:a00:1::', '2002:7f00:1::1', 'example.com', '1.2.3', ''],
  // This machine, and the router beside it.
  ...['8.8.4.4', '::ffff:8.8.4.4', '2a00:1450:1:2::5', '2a00:1450:1:2::1'],
];

test('only public addresses are public, whatever form they have', () => {
  expect(PUBLIC.filter((address) => !isPublicWebAddress(address))).toEqual([]);
  expect(CLOSED.filter(isPublicWebAddress)).toEqual([]);
});

test('an address is taken as it will be asked for, or refused by its reason', () => {
  const taken: [string, string][] = [
    ['https://Example.com/docs#part', 'https://example.com/docs'],
    ['http://example.com:443', 'http://example.com:443/'],
    ['http://[2606:4700::1111]/', 'http://[2606:4700::1111]/'],
  ];
  for (const [given, url] of taken) expect(normalizePublicWebUrl(given)).toBe(url);
  const refused: [unknown, string][] = [
    [undefined, '网页 URL 不合法'],
    ['/docs', '网页 URL 不合法'],
    ['https://example.com/\n', '网页 URL 不合法'],
    [`https://example.com/${'x'.repeat(2029)}`, '网页 URL 不合法'],
    ['file:///etc/passwd', '网页 URL 只允许 HTTP 或 HTTPS'],
    ['https://user:pass@example.com', '网页 URL 不允许携带凭据'],
    ['http://localhost/', '网页 URL 主机不允许访问'],
    ['http://printer.LOCAL/', '网页 URL 主机不允许访问'],
    ['https://example.com:8443', '网页 URL 只允许标准 HTTP/HTTPS 端口'],
    ['http://169.254.169.254/latest/meta-data', '网页 URL 不允许访问非公网地址'],
    // Other ways to write 127.0.0.1.
    ['http://2130706433/', '网页 URL 不允许访问非公网地址'],
    ['http://0x7f.1/', '网页 URL 不允许访问非公网地址'],
    ['http://[::1]/', '网页 URL 不允许访问非公网地址'],
    ['http://[64:ff9b::7f00:1]/', '网页 URL 不允许访问非公网地址'],
  ];
  for (const [given, message] of refused)
    expect(() => normalizePublicWebUrl(given), String(given)).toThrow(message);
});
