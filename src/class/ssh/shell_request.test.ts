/*
 * Opens real shells on an SSH server that each test starts, and judges by what the terminal shows
 * and which folders remain. openShell joins the data events of one terminal id into a string, and
 * its helpers wait on that string after each write. A server has to be trusted in the test's own
 * userData before a shell is opened on it. The session drops text while no shell is open, so
 * openShell returns only once the prompt has been shown.
 */
import { appendFileSync, chmodSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { accessByKey, PROMPT, type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { requireHandle } from '../../common/common';
import { sha256 } from '../../common/digest';
import { serverPlace } from '../place';
import { buildSshConnectConfig } from './prepare';
import { TerminalSession } from './terminal_session';

let handles: Handles;
let server: SshServer | undefined;
beforeEach(() => {
  handles = openHandles();
});
afterEach(async () => {
  await server?.stop();
  handles.close();
});

/** Opens a shell, and keeps what it shows. */
async function openShell(host: SshServer, id: string) {
  const session = new TerminalSession(id);
  session.begin(await buildSshConnectConfig(accessByKey(host)));
  const output = () =>
    handles
      .events('ssh')
      .flatMap((event) => (event.type === 'data' && event.termId === id ? [event.message] : []))
      .join('');
  await until(() => expect(output()).toContain(PROMPT));
  const shows = (end: string) => until(() => expect(output().endsWith(end)).toBe(true));
  return {
    output,
    async run(command: string) {
      session.write(`${command}\r`);
      await shows(PROMPT);
    },
    /**
     * Waits for the echo of each part, as a person does: bash takes what arrives in one piece for text
     * anyway.
     */
    async type(...parts: string[]) {
      for (const part of parts) {
        // The length is taken before the write, so an echo that comes at once still counts: after
        // 40 characters, the wait ends at 41.
        const { length } = output();
        session.write(part);
        await until(() => expect(output().length).toBeGreaterThan(length));
      }
    },
    findActivity: () => session.findActivity(),
    close: () => session.disconnect(),
  };
}

test.each<[string, { takesVariables?: boolean; config?: string[]; startFile?: string; remedy?: string }]>([
  ['takes a locale', {}],
  ['knows UTF-8 by itself', { takesVariables: false, startFile: 'export LANG=C.UTF-8' }],
  ['refuses every variable, and a second session', { takesVariables: false, config: ['MaxSessions 1'] }],
  [
    'has no UTF-8 locale',
    { startFile: 'locale() { echo POSIX; }', remedy: "bind 'set convert-meta off' 'set output-meta on'" },
  ],
  ['sets another locale above all', { startFile: 'export LC_ALL=C', remedy: 'export LC_ALL=C.utf8' }],
])('a folder with a Chinese name, typed where a server %s, is the one that goes', async (_, setUp) => {
  const { startFile = '', remedy, ...options } = setUp;
  server = await startSshServer(options);
  server.trustIn(handles.userData);
  // A login bash that finds .bash_profile doesn't read .profile, while other login shells do, so
  // the line goes into both.
  writeFileSync(join(server.home, '.profile'), `${startFile}\n`);
  appendFileSync(join(server.home, '.bash_profile'), `${startFile}\n`);
  for (const name of ['data', '记录']) {
    mkdirSync(join(server.home, name));
    chmodSync(join(server.home, name), 0o777);
  }
  const first = await openShell(server, '1');
  first.close();
  // The split gives one more than the number of commands. That doesn't matter, as two counts are
  // only compared with each other.
  const questions = () => server?.log().split('Starting session: command for').length;
  const asked = questions();
  // The server was asked once, and its answer is kept.
  const shell = await openShell(server, '2');
  const [greeting] = shell.output().split(PROMPT);
  if (remedy) {
    expect(greeting).toContain(`${remedy}\r\n`);
    await shell.run(remedy);
  } else expect(greeting).not.toContain('\n');
  // This sets the trap. The second byte of 记 is 0xAE, which readline, while it converts meta
  // characters, takes for Escape and a dot: insert the last word of the previous command. The rm
  // below would then get ~/data.
  await shell.run('ls -d ~/data');
  await shell.type('rm -r ', '记录', '\r');
  await until(() => expect(readdirSync(server?.home ?? '')).not.toContain('记录'));
  // Checked after the wait, because before rm has run the folder would be there in any case.
  expect(readdirSync(server.home)).toContain('data');
  expect(questions()).toBe(asked);
  shell.close();
});

test('a server that was set up anew is asked behind the first shell, and the next one is safe', async () => {
  server = await startSshServer({ takesVariables: false });
  server.trustIn(handles.userData);
  const { host, port, user } = server;
  const path = `typedText.${sha256(serverPlace('ssh', '', host, port, user))}`;
  const store = requireHandle('deviceStore');
  store.set(path, null);
  const first = await openShell(server, '1');
  // The question runs over the first shell's connection, so that shell stays open until the answer
  // is stored.
  await until(() => expect(store.get(path)).not.toBeNull());
  first.close();
  const second = await openShell(server, '2');
  await second.type('echo $LC_CTYPE\r');
  await until(() => expect(second.output()).toContain('C.utf8\r\n'));
  second.close();
});

test('Backspace takes back a whole character where a program reads lines', async () => {
  server = await startSshServer();
  server.trustIn(handles.userData);
  const shell = await openShell(server, '1');
  await shell.type('read line; echo "<$line>"\r');
  // The terminal itself edits this line, as read uses no line editor. 录 has three bytes; without
  // IUTF8, Backspace would take only the last and leave two broken ones behind 记.
  await shell.type('记录', '\x7f', '\r');
  await until(() => expect(shell.output()).toContain('<记>'));
  shell.close();
});

test('in a shell that is left while somebody asks about it nothing runs any more', async () => {
  server = await startSshServer();
  server.trustIn(handles.userData);
  const shell = await openShell(server, '1');
  // Not awaited, so that the question below meets a shell that is about to end. The key presses
  // are written before type first waits.
  const left = shell.type('exit\r');
  expect(await shell.findActivity()).toMatchObject({ programs: [] });
  await left;
});

test("BusyBox's shell is idle at its prompt alone, and not while a script asks something", async () => {
  server = await startSshServer();
  server.trustIn(handles.userData);
  // Without the exported PS1, ash would show a prompt of its own and openShell would wait in vain.
  appendFileSync(join(server.home, '.bash_profile'), 'export PS1; exec busybox ash\n');
  const shell = await openShell(server, 'busybox');
  const isIdle = (expected: boolean) =>
    until(async () => expect(await shell.findActivity()).toMatchObject({ isIdle: expected }));
  await isIdle(true);
  // Both commands are built into the shell, so no child process gives away that it is busy.
  await shell.type('echo Sure?; read answer\r');
  await isIdle(false);
  await shell.type('yes\r');
  await isIdle(true);
  shell.close();
});
