/*
 * Feeds the readers of the launcher's output with made-up bytes and text, so that no launcher has
 * to run. Bytes pass through `decodeOutput` to `parseNames`, and `parseVerbose` checks the table
 * against those names. Output that breaks a rule must end in an error with a fixed code, not in a
 * shorter list.
 */
import { expect, test } from 'vitest';
import { decodeOutput, parseNames, parseVerbose, queryFailureCode } from './listing';

const utf8 = (text: string) => Buffer.from(text);
const utf16 = (text: string) => Buffer.from(text, 'utf16le');
/**
 * UTF-16 without a mark is told by its zero bytes. A leading mark must be dropped in decoding,
 * since one left in the text is refused.
 */
const ENCODINGS = [
  utf8,
  utf16,
  (text: string) => utf8(`\ufeff${text}`),
  (text: string) => utf16(`\ufeff${text}`),
];

/**
 * "Ubuntu" also begins "Ubuntu Dev", so a row of the longer name must not be taken for the shorter
 * one.
 */
const NAMES = ['Ubuntu Dev', '开发 环境', 'Ubuntu'];
const HEADERS = {
  en: '  NAME            STATE           VERSION',
  fr: '  NOM\tÉTAT\tVERSION',
  zh: '  名称            状态            版本',
};

test('both lists read alike in every encoding and language', () => {
  for (const encode of ENCODINGS) {
    expect(parseNames(decodeOutput(encode('Ubuntu Dev\r\n开发 环境\r\nUbuntu\r\n\r\n')))).toEqual(NAMES);
    for (const [header, state] of [
      [HEADERS.en, 'Stopped'],
      [HEADERS.fr, 'En cours d’exécution'],
      [HEADERS.zh, '正在运行'],
    ]) {
      const rows = [
        `  Ubuntu Dev      ${state}      1`,
        `* 开发 环境   ${state}   2`,
        `  Ubuntu   ${state}   2`,
      ];
      expect(parseVerbose(decodeOutput(encode([header, ...rows, ''].join('\r\n'))), NAMES)).toEqual([
        { name: 'Ubuntu Dev', version: 1, isDefault: false },
        { name: '开发 环境', version: 2, isDefault: true },
        { name: 'Ubuntu', version: 2, isDefault: false },
      ]);
    }
  }
});

test('a name is never taken for a message, and a message never for a name', () => {
  const odd = [
    'Error',
    'wsl.exe usage',
    'not installed',
    'WSL_E_NOT_INSTALLED',
    'NAME STATE VERSION',
    'x'.repeat(256),
  ];
  expect(parseNames(odd.join('\n'))).toEqual(odd);
  // The first two fail in decoding: half a UTF-16 unit after the mark, and a broken UTF-8
  // sequence. "Ubuntu" and "ubuntu" fail together, since names may not differ in case alone.
  for (const bytes of [
    Buffer.from([0xff, 0xfe, 0x41]),
    Buffer.from([0xc3, 0x28]),
    ...[
      'Ubuntu\x1b[0m',
      'Ubuntu\x01',
      'Ubuntu\nubuntu',
      ' Ubuntu',
      'Ubuntu ',
      '--help',
      'https://example.org/wsl',
      'a\\b',
      'a\u202eb',
      HEADERS.en,
      'x'.repeat(257),
    ].map(utf8),
  ])
    expect(() => parseNames(decodeOutput(bytes)), bytes.toString()).toThrow('LOCAL_WSL_QUERY_FAILED');
  // Without "d0" there are 256 names, which is just the limit.
  const many = Array.from({ length: 257 }, (_, index) => `d${index}`);
  expect(parseNames(many.slice(1).join('\n'))).toHaveLength(256);
  expect(() => parseNames(many.join('\n'))).toThrow('LOCAL_WSL_OUTPUT_LIMIT');
});

test('a table that does not hold exactly the listed names fails as a whole', () => {
  const row = { ubuntu: '* Ubuntu   Running   2', debian: '  Debian   Stopped   1' };
  const parse = (...lines: string[]) => parseVerbose(lines.join('\n'), ['Ubuntu', 'Debian']);
  expect(parse(HEADERS.en, row.debian, row.ubuntu)).toHaveLength(2);
  // A row in the header's place has three columns too, but its digit gives it away. The overlong
  // header has 241 + 16 = 257 characters, one more than allowed.
  for (const lines of [
    [],
    ['Invalid command line option: --verbose'],
    [row.ubuntu, row.debian],
    ['See https://aka.ms/wsl  for  help', row.ubuntu, row.debian],
    [HEADERS.en, row.ubuntu],
    [HEADERS.en, row.ubuntu, row.ubuntu],
    [HEADERS.en, row.ubuntu, row.debian, '  Arch   Stopped   2'],
    [HEADERS.en, row.ubuntu, '* Debian   Stopped   1'],
    [HEADERS.en, row.ubuntu, '  Debian   Stopped   3'],
    [HEADERS.en, row.ubuntu, '  Debian   2'],
    [`${'N'.repeat(241)}  STATE  VERSION`, row.ubuntu, row.debian],
  ])
    expect(() => parse(...lines), lines.join('|')).toThrow('LOCAL_WSL_QUERY_FAILED');
});

test('only codes tell that WSL is missing', () => {
  const code = (exit: number | null, stdout = '', stderr = '') =>
    queryFailureCode({ code: exit }, stdout, stderr);
  // `| 0` makes 0x8007019e the negative number -2147024482, which `>>> 0` in the reader turns
  // back.
  for (const missing of [
    code(414),
    code(0x8007019e),
    code(0x8007019e | 0),
    code(1, '错误代码: Wsl/WSL_E_WSL_OPTIONAL_COMPONENT_REQUIRED'),
    code(1, '', 'wsl_e_not_installed'),
    code(null, 'Error: 0x8007019E.'),
    code(1, '', 'ERROR_LINUX_SUBSYSTEM_NOT_PRESENT'),
  ])
    expect(missing).toBe('LOCAL_WSL_NOT_INSTALLED');
  // An underscore is part of a word, so a known code inside a longer one doesn't count.
  for (const other of [
    code(1),
    code(null),
    code(1, 'WSL_E_DEFAULT_DISTRO_NOT_FOUND'),
    code(1, 'MY_WSL_E_NOT_INSTALLED_2'),
    code(-1, 'Windows Subsystem for Linux is not installed.', 'E_ACCESSDENIED'),
  ])
    expect(other).toBe('LOCAL_WSL_QUERY_FAILED');
});
