/*
 * Checks the parsers that turn printed listings of processes and ports into rows. Fixed samples
 * for Linux, macOS and Windows show which spellings are understood, how rows are ordered and what
 * is left out. Tables of faulty or oversized text then show that one bad entry refuses the whole
 * output. The last test feeds the parsers what the real programs print, where `ss` is installed.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createServer } from 'node:net';
import { describe, expect, test } from 'vitest';
import { parseNativeLinuxPorts, parseNativeMacPorts, parseNativeWindowsPorts } from './port_rows';
import { parseNativePosixProcesses, parseNativeWindowsProcesses } from './process_rows';

const items = (...rows: object[]) => JSON.stringify({ items: rows });
/**
 * Hides Node's global `process` in this module, which is why the last test goes through
 * `globalThis`. The size is a string here, and the parser has to make a number of it.
 */
const process = { ProcessId: 0, ParentProcessId: 0, Name: 'Idle', WorkingSetSize: '4096' };
const port = { Protocol: 'tcp', LocalAddress: '::', LocalPort: 443, OwningProcess: 42 };
const macTcp = (text: string) => parseNativeMacPorts(text, 'tcp');
const macUdp = (text: string) => parseNativeMacPorts(text, 'udp');

describe('processes', () => {
  test('are read with blanks in their names, and in the order of their ids', () => {
    // The size is printed in units of 1024 bytes, so 2 becomes 2048. The folder is cut from the
    // name, but the blank in "Tool App" stays; empty lines are skipped.
    expect(parseNativePosixProcesses('  12   1 2 /Applications/Tool App \n\n 2 0 0 init\n')).toEqual([
      { pid: 2, parentPid: 0, name: 'init', memoryBytes: 0 },
      { pid: 12, parentPid: 1, name: 'Tool App', memoryBytes: 2048 },
    ]);
    // `toEqual` fails on an extra key, so this also proves that a command line never gets into a
    // row.
    expect(parseNativeWindowsProcesses(items({ ...process, CommandLine: '--password x' }))).toEqual([
      { pid: 0, parentPid: 0, name: 'Idle', memoryBytes: 4096 },
    ]);
    expect(parseNativeWindowsProcesses(items())).toEqual([]);
  });

  test('are told without secrets in their names', () => {
    expect(parseNativePosixProcesses('1 0 1 run token=abc')[0]?.name).toBe('run token=[redacted]');
  });
});

describe('ports', () => {
  test('are read from Linux with their interfaces, however they are written', () => {
    const lines = [
      'tcp LISTEN 0 128 [::1]:8080 [::]:*',
      'udp UNCONN 0 0 127.0.0.53%lo:53 0.0.0.0:*',
      'udp   UNCONN 0 0 0.0.0.0:53 0.0.0.0:*',
      'tcp LISTEN 0 128 [fe80::1%eth0]:80 [::]:*',
      'tcp LISTEN 0 128 [fe80::2]%eth0:80 [::]:*',
      'tcp LISTEN 0 128 *%eth0:81 *:*',
    ];
    const rows = parseNativeLinuxPorts(lines.join('\n'));
    // Rows come ordered by protocol, then port, then address, whatever the order of the lines. The
    // interface ends up behind the address whether it was written inside the brackets or after
    // them.
    expect(rows.map(({ protocol, address, port }) => `${protocol} ${address} ${port}`)).toEqual([
      'tcp fe80::1%eth0 80',
      'tcp fe80::2%eth0 80',
      'tcp *%eth0 81',
      'tcp ::1 8080',
      'udp 0.0.0.0 53',
      'udp 127.0.0.53%lo 53',
    ]);
    expect(rows.every(({ pid }) => pid === null)).toBe(true);
  });

  test('are read from macOS once for each program, without those that nobody can reach', () => {
    // Mimics the fields that `-F0pfPn` asks for: each ends with a NUL, and each set of them with a
    // line break.
    const socket = (descriptor: number, kind: string, name: string) =>
      `f${descriptor}\0P${kind}\0n${name}\0\n`;
    // Two descriptors of one process on the same address and port make a single row.
    const tcp = `p123\0\n${socket(4, 'TCP', '*:8080')}${socket(5, 'TCP', '*:8080')}`;
    expect(macTcp(tcp)).toEqual([{ protocol: 'tcp', address: '*', port: 8080, pid: 123 }]);
    // The connected socket and those with port 0 or no fixed port are dropped, which leaves only
    // [::1]:53.
    const names = ['10.0.0.1:5000->10.0.0.2:53', '*:0', '*:*', '[::1]:53'];
    const udp = `p7\0\n${names.map((name, at) => socket(at, 'UDP', name)).join('')}`;
    expect(macUdp(udp)).toEqual([{ protocol: 'udp', address: '::1', port: 53, pid: 7 }]);
  });

  test('are read from Windows', () => {
    expect(parseNativeWindowsPorts(items(port))).toEqual([
      { protocol: 'tcp', address: '::', port: 443, pid: 42 },
    ]);
  });
});

// A faulty line isn't skipped, even next to a good one, since a shortened list would look
// complete. The size 9007199254740991 is itself the largest safe integer, and leaves that range
// once multiplied by 1024.
test.each<[string, (text: string) => unknown, string]>([
  ['a process that stands there twice', parseNativePosixProcesses, '1 0 1 a\n1 0 1 b'],
  ['a size beyond all numbers', parseNativePosixProcesses, '1 0 9007199254740991 a'],
  ['a name that steers a terminal', parseNativePosixProcesses, '1 0 1 a\u001b[2J'],
  ['a line without a name', parseNativePosixProcesses, '2 0 1 b\n1 0 1'],
  ['no list', parseNativeWindowsProcesses, '{}'],
  ['no JSON', parseNativeWindowsProcesses, 'Get-CimInstance : '],
  ['a negative id', parseNativeWindowsProcesses, items({ ...process, ProcessId: -1 })],
  ['a connection', parseNativeLinuxPorts, 'tcp ESTAB 0 0 127.0.0.1:80 127.0.0.1:5000'],
  ['the name of a host', parseNativeLinuxPorts, 'tcp LISTEN 0 0 localhost:80 *:*'],
  ['a port that is none', parseNativeLinuxPorts, 'tcp LISTEN 0 0 127.0.0.1:70000 *:*'],
  ['another kind of socket', parseNativeWindowsPorts, items({ ...port, Protocol: 'unix' })],
  ['a socket of nobody', macTcp, 'f1\0PTCP\0n*:80\0\n'],
  ['a line that was cut', macTcp, 'p1\0\nf1\0PTCP\0n*:80'],
  ['the wrong protocol', macUdp, 'p1\0\nf1\0PTCP\0n*:80\0\n'],
])('one fault refuses the whole output: %s', (_, parse, text) => {
  expect(() => parse(text)).toThrow('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
});

// Each case breaks one limit alone: the 10,001 rows have different ids, so none is refused as a
// duplicate, and the long text is only line breaks, so it holds no rows.
test.each([
  ['rows', Array.from({ length: 10_001 }, (_, pid) => `${pid} 0 1 a`).join('\n')],
  ['text', '\n'.repeat(1024 * 1024 + 1)],
])('too many %s are refused', (_, text) => {
  expect(() => parseNativePosixProcesses(text)).toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
});

test.runIf(existsSync('/usr/bin/ss'))('what the programs of this system print is understood', async () => {
  // Port 0 lets the system pick a free one. The address is known only after `listening`, hence the
  // wait.
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const address = server.address();
  const own = typeof address === 'object' ? address?.port : undefined;
  const environment = { env: { LC_ALL: 'C', PATH: '/usr/bin:/bin' }, encoding: 'utf8' as const };
  // The server must stay open until the listing has been read, or its port would be missing from
  // it.
  const ports = parseNativeLinuxPorts(execFileSync('ss', ['-H', '-lntu'], environment));
  server.close();
  expect(ports).toContainEqual({ protocol: 'tcp', address: '127.0.0.1', port: own, pid: null });
  const { pid, ppid: parentPid } = globalThis.process;
  // Only these two are listed, because other tests start thousands.
  const asked = ['-p', `${pid}`, '-p', `${parentPid}`];
  // The `=` after each column name leaves its heading empty, so no heading line reaches the
  // parser.
  const listing = execFileSync('ps', [...asked, '-ww', '-o', 'pid=,ppid=,rss=,comm='], environment);
  // Name and memory depend on how the tests were started, so only the two ids are compared.
  expect(parseNativePosixProcesses(listing)).toContainEqual(expect.objectContaining({ pid, parentPid }));
});
