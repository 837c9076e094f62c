import { expect, test } from 'vitest';
import { lacksRoot, readInstallReport } from './install_report';

const REPORT = `面板版本: 1.2.3
外网面板地址: http://203.0.113.7:9999/a1
内网面板地址-3: http://10.0.0.2:9999/a1
内网面板地址-7: http://10.0.0.3:9999/a1
面板账号: ada
面板密码: secret
Kelvo终端密钥: aGVsbG8=
`.replaceAll('\n', '\r\n');
const END = '安装日志路径: /tmp/install.log\r\n';

const LINES = [
  '面板版本: 1.2.3',
  '外网面板地址: http://203.0.113.7:9999/a1',
  '内网面板地址-1: http://10.0.0.2:9999/a1',
  '内网面板地址-2: http://10.0.0.3:9999/a1',
  '面板账号: ada',
  '面板密码: secret',
];

test.each([
  ['as the installer writes it', REPORT, LINES, 'aGVsbG8='],
  ['in colours', REPORT.replace(/: (\S+)/g, ': \x1b[32m$1\x1b[0m'), LINES, 'aGVsbG8='],
  ['with values on lines of their own', REPORT.replaceAll(': ', ':\r\n'), LINES, 'aGVsbG8='],
  ['without a password', REPORT.replace(' secret', ''), LINES.with(-1, '面板密码: '), 'aGVsbG8='],
  ['without a key', REPORT.replace(' aGVsbG8=', ''), LINES, ''],
])('the report of an installation is read: %s', (_, report, lines, secretKey) => {
  const output = `面板版本: old\r\nKelvo面板安装成功\r\n${report}${END}`;
  expect(readInstallReport(output)).toEqual({ lines, secretKey });
});

test('an installation that has not succeeded has no report', () => {
  expect(readInstallReport(`${REPORT}${END}`)).toBeUndefined();
  expect(readInstallReport('Kelvo面板安装成功\r\n面板版本: 1')).toBeUndefined();
});

test('a refusal of sudo is told from its other words', () => {
  expect(lacksRoot('sudo: a password is required\r\n')).toBe(true);
  expect(lacksRoot('sh: 1: sudo: not found\r\n')).toBe(true);
  expect(lacksRoot('sudo: unable to resolve host web1\r\ncurl: (7) Failed\r\n')).toBe(false);
});
