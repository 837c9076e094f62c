/*
 * Checks how the launcher's table of running distributions is read, first as bytes given straight
 * to the parser, then through a launcher that the tests script. That one launcher serves all
 * queries, so a test sets its answer before it asks.
 */
import { afterAll, expect, test } from 'vitest';
import { WslLauncher } from '../../../../../test/peers/wsl_launcher';
import { distributionEnds } from './distribution_ends';
import { parseRunningWsl2, queryRunningWsl2 } from './running';

/**
 * The mark is encoded along with the text, so it takes three bytes in UTF-8 and two in UTF-16.
 */
const ENCODINGS: Record<string, (text: string) => Buffer> = {
  'UTF-8': (text) => Buffer.from(text),
  'UTF-8 with a mark': (text) => Buffer.from(`\ufeff${text}`),
  'UTF-16': (text) => Buffer.from(text, 'utf16le'),
  'UTF-16 with a mark': (text) => Buffer.from(`\ufeff${text}`, 'utf16le'),
};
const TABLES = {
  English: ['  NAME            STATE           VERSION', 'Running'],
  French: ['  NOM             ÉTAT            VERSION', 'En cours d’exécution'],
  German: ['  NAME\tSTATUS\tVERSION', 'Wird ausgeführt'],
  Chinese: ['  名称            状态            版本', '正在运行'],
};
const tableIn = (language: keyof typeof TABLES) => {
  const [header, state = ''] = TABLES[language];
  // The French state has 20 characters and isn't padded, so a single space is left before its
  // version.
  const column = state.padEnd(15);
  // `Legacy` must be missing from the results, since only rows that end in 2 count.
  const rows = [`* Ubuntu Work     ${column} 2`, `  Legacy          ${column} 1`];
  return [header, ...rows, `  中文环境        ${column} 2`, ''].join('\r\n');
};

test.each(Object.keys(ENCODINGS))('a table in %s reads alike in every language', (encoding) => {
  for (const language of Object.keys(TABLES) as (keyof typeof TABLES)[])
    expect(parseRunningWsl2(ENCODINGS[encoding]?.(tableIn(language)) ?? Buffer.of()), language).toEqual([
      'Ubuntu Work',
      '中文环境',
    ]);
});

test('a table with narrow columns is read, too, and a table that makes no sense is refused', () => {
  const parse = (...lines: string[]) => parseRunningWsl2(Buffer.from(lines.join('\r\n')));
  // Without wide gaps, only the last word before the version is taken as the state.
  expect(parse('NAME STATE VERSION', '* Ubuntu Work Running 2', 'a 运行中 2', 'A 运行中 2')).toEqual([
    'Ubuntu Work',
    'a',
    'A',
  ]);
  expect(parse('无运行中的发行版')).toEqual([]);
  // Leaving out `d0` gives 256 names, the most that are allowed.
  const many = Array.from({ length: 257 }, (_, index) => `d${index} Running 2`);
  expect(parse(...many.slice(1))).toHaveLength(256);
  expect(() => parse(...many)).toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
  for (const rows of [['a Running 2', 'a Running 2'], [`${'x'.repeat(257)} Running 2`], ['a\x07 Running 2']])
    expect(() => parse(...rows)).toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
});

const launcher = new WslLauncher();
afterAll(() => launcher.remove());
const query = (signal = new AbortController().signal) => queryRunningWsl2(launcher.executable, signal);

test('the list also tells what has ended with its distribution', async () => {
  launcher.list(tableIn('French'));
  const ended: string[] = [];
  // Both waits begin before the query, and a list without the name resolves them.
  for (const name of ['Ubuntu Work', 'Debian']) void distributionEnds.next(name).then(() => ended.push(name));
  expect(await query()).toEqual(['Ubuntu Work', '中文环境']);
  expect(ended).toEqual(['Debian']);
  // Some launchers end this way when no distribution runs.
  launcher.answer('echo "There are no running distributions."; exit 255');
  expect(await query()).toEqual([]);
  expect(ended).toEqual(['Debian', 'Ubuntu Work']);
  expect(launcher.entered).toEqual([]);
});

// A failure counts as an empty list only when there is output without any row or error code, and
// an exit code. Each of the first four scripts breaks one of these conditions. The last writes one
// byte more than 64 KiB, to stderr alone.
test.each([
  ['exit 1', 'ENVIRONMENT_UNAVAILABLE'],
  ['echo "a Running 2"; exit 1', 'ENVIRONMENT_UNAVAILABLE'],
  ['echo "Zugriff verweigert. Fehlercode: Wsl/Service/E_ACCESSDENIED"; exit 255', 'ENVIRONMENT_UNAVAILABLE'],
  ['kill -9 $$', 'ENVIRONMENT_UNAVAILABLE'],
  ['/usr/bin/head -c 65537 /dev/zero >&2', 'LIMIT_EXCEEDED'],
])('after %j nobody knows what runs', async (script, code) => {
  // An aborted signal is refused before the launcher starts, whatever the script does.
  launcher.answer(script);
  await expect(query()).rejects.toThrow(`LOCAL_AGENT_${code}`);
  await expect(query(AbortSignal.abort())).rejects.toThrow('LOCAL_AGENT_CANCELLED');
});
