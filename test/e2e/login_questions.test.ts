/*
 * Checks when the program asks a person for what an SSH server wants to know at a login, and that
 * one answer serves the terminal, the files and the monitor. A scripted server asks for a code and
 * a desk, and its list of logins shows whether the program logged in more often than it should.
 * The tests build on each other: the first needs commands to be refused, the second allows them
 * and makes the folders that the third looks for. The last uses two SSH servers of its own, one
 * reached through the other.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerChannel } from 'ssh2';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { canHaveOwnUser } from '../peers/own_users';
import { PASSWORD, type ScriptedServer, startScriptedServer } from '../peers/scripted_ssh';
import { startSlowLine } from '../peers/slow_line';
import { accessByKey, accessTo, startSshServer } from '../peers/sshd';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let server: ScriptedServer;
/**
 * Serves as the home directory of hosts in the second and third tests. The server runs its
 * commands on this machine, so a folder made here shows up in the program's file list.
 */
const folder = mkdtempSync(join(tmpdir(), 'kv-shared-'));
/** Lets everything in that a server does beside its shell. */
let isWhole = false;

/**
 * Runs a command as a child process and joins it to the channel. The command is passed as $0, so
 * it needs no quoting inside the script. The exit after it keeps the outer shell alive as the
 * parent and hands on the status.
 */
function runFor(channel: ServerChannel, command: string): void {
  // With a process of its own above it, which the next connection ends when this one is lost.
  const child = spawn('sh', ['-c', 'sh -c "$0"; exit $?', command]);
  channel.pipe(child.stdin);
  // Writing to a child that has ended raises an error on its input, and without a listener that
  // would bring down the test process.
  child.stdin.on('error', () => {});
  // The channel must stay open when the output ends, because the exit status is still to be sent.
  child.stdout.pipe(channel, { end: false });
  child.stderr.pipe(channel.stderr, { end: false });
  // This event comes after the child's streams have closed, so no output is cut off. A child ended
  // by a signal has no status and is reported as 1.
  child.on('close', (status) => {
    channel.exit(status ?? 1);
    channel.end();
  });
}

beforeAll(async () => {
  [program, server] = await Promise.all([
    startProgram(),
    startScriptedServer({
      session(session) {
        // The flag is read at each request, not when the server starts, so a test can switch it
        // midway. Files are served either way.
        session.on('exec', (accept, refuse, { command }) => (isWhole ? runFor(accept(), command) : refuse()));
        session.on('subsystem', (accept) =>
          runFor(accept() as ServerChannel, 'exec /usr/lib/openssh/sftp-server'),
        );
      },
      banner: 'Members <b>only</b>\r\nCodes come by phone.',
      questions: [
        { prompt: 'One-time password: ', echo: false },
        { prompt: 'Desk: ', echo: true },
      ],
      answers: ['123456', 'seven'],
      shell(channel) {
        channel.write('ready> ');
        let typed = '';
        channel.on('data', (keys: Buffer) => {
          // Several keys can arrive as one block.
          typed += keys;
          // The keys are gathered, so e and xit in two blocks still count. The text has to end in
          // exit, which is why the test types the word without Enter.
          if (!typed.endsWith('exit')) return;
          channel.exit(0);
          channel.end();
        });
      },
    }),
  ]);
  await program.page.evaluate(
    (login) => window.terminal.add({ ...login, name: '验证码', osType: 0 }),
    accessTo(server),
  );
});
afterAll(async () => {
  // Both are stopped before the folder is removed, since file servers started for a channel may
  // still be working in it.
  await Promise.all([program.stop(), server.close()]);
  rmSync(folder, { recursive: true });
});

test('what a server asks at a login is answered in one form, and by no key that was meant for the terminal', async () => {
  const { page } = program;
  await page.getByRole('treeitem', { name: '验证码' }).dblclick();
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  const form = page.getByRole('dialog', { name: label('trust.login.title') });
  // Found as literal text, tags included, which shows that the server's banner isn't read as
  // markup.
  await form.getByText('Members <b>only</b>').waitFor();
  const [code, desk] = [form.getByLabel('One-time password:'), form.getByLabel('Desk:')];
  // Typed while the form is open but meant for the terminal: the fields must stay empty, and the
  // line end must not send the form.
  await page.keyboard.type('ls\n');
  expect([await code.inputValue(), await desk.inputValue()]).toEqual(['', '']);

  // Only this key moves into the form. The same kind of typing then fills in a wrong code and
  // sends it, and the server asks again.
  await page.keyboard.press('Control+F6');
  await page.keyboard.type('000000\n');
  await form.getByText('服务器没有接受刚才的回答').waitFor();
  await code.fill('123456');
  await desk.fill('seven');
  await desk.press('Enter');
  await page.locator('.pane:visible').filter({ hasText: 'ready>' }).waitFor();

  // The files log in on their own, the monitor without a person.
  await form.getByText(label('word.files'), { exact: true }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  // Refusing here concerns the files alone, whose view then says why it is empty; the terminal is
  // logged in already.
  await form.getByRole('button', { name: label('trust.login.cancel') }).click();
  await page.getByText('没有回答服务器的问题').waitFor();
  await page.getByRole('button', { name: label('terminal.monitor.Monitor') }).click();
  await page.getByText('监控和 Agent 不会询问').waitFor();
});

test('one answer is enough for the terminal, its files and the monitor, which outlive the terminal', async () => {
  const { page } = program;
  // From here on the server runs commands, which the monitor needs. It stays so for the next test.
  isWhole = true;
  mkdirSync(join(folder, 'outer', 'inner'), { recursive: true });
  const { host, port } = server;
  // Another one, since the question above was put away.
  const login = { host, port, user: 'you', pass: PASSWORD, auType: 0, proxyType: 0, homeDir: folder };
  await page.evaluate((saved) => window.terminal.add({ ...saved, name: '共用', osType: 0 }), login);
  // Counted before the host is opened, so that the comparison at the end covers the terminal, the
  // files and the monitor together.
  const asked = server.logins.length;
  await page.getByRole('treeitem', { name: '共用' }).dblclick();
  const form = page.getByRole('dialog', { name: label('trust.login.title') });
  await form.getByLabel('One-time password:').fill('123456');
  await form.getByLabel('Desk:').fill('seven');
  await form.getByLabel('Desk:').press('Enter');
  const files = page.locator('.sftp-explorer:visible');
  await files.getByText('outer', { exact: true }).waitFor();
  await page.getByRole('button', { name: label('terminal.monitor.Monitor') }).click();
  await page.getByText('CPU', { exact: true }).waitFor();

  await page.locator('.pane:visible').click();
  await page.keyboard.type('exit');
  await page.getByText('按回车键重新连接').waitFor();
  // The shell has ended by now, so listing the inner folder shows that the connection outlives it.
  await files.getByText('outer', { exact: true }).dblclick();
  await files.getByText('inner', { exact: true }).waitFor();
  expect(server.logins.length).toBe(asked + 1);
});

test('a line that has fallen silent is no reason to ask for a code, until somebody wants it back', async () => {
  const { page } = program;
  const line = await startSlowLine(server.port, 1_000_000);
  onTestFinished(() => line.close());
  const login = { host: server.host, port: line.port, user: 'them', pass: PASSWORD, auType: 0, proxyType: 0 };
  const host = { ...login, homeDir: folder, name: '远方', osType: 0 };
  await page.evaluate((saved) => window.terminal.add(saved), host);
  const form = page.getByRole('dialog', { name: label('trust.login.title') });
  const signIn = async () => {
    await form.getByLabel('One-time password:').fill('123456');
    await form.getByLabel('Desk:').fill('seven');
    await form.getByLabel('Desk:').press('Enter');
  };
  await page.getByRole('treeitem', { name: '远方' }).dblclick();
  // The line listens on a port of its own, so the program doesn't know this address yet and asks
  // about trust again.
  await page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await signIn();
  const files = page.locator('.sftp-explorer:visible');
  await files.getByText('outer', { exact: true }).waitFor();
  // Taken after the first login, so that only further attempts would raise the number.
  const asked = server.logins.length;

  line.fallSilent();
  await files.getByRole('button', { name: label('word.refresh') }).click();
  await files.getByText(label('extra.files.silent')).waitFor();
  // By now another login would have been tried several times.
  await page.getByText('服务器没有响应，请稍后重试').waitFor();
  // Both are checked once the failure is on show: neither a silent login nor a new question may
  // have come from it.
  expect(server.logins.length).toBe(asked);
  expect(await form.isVisible()).toBe(false);

  await files.getByRole('button', { name: label('word.reconnect') }).click();
  await signIn();
  // Made only after the new login, so its name can't come from a list fetched earlier; the refresh
  // has to reach the server.
  mkdirSync(join(folder, 'since then'));
  await files.getByRole('button', { name: label('word.refresh') }).click();
  await files.getByText('since then', { exact: true }).waitFor();
  expect(server.logins.length).toBe(asked + 1);
});

test.runIf(canHaveOwnUser)(
  'one answer to a jump host is enough for the terminals, files and monitor of a server behind it',
  async () => {
    const { page, dataDir } = program;
    const [jump, inner] = await Promise.all([
      startSshServer({ passwordBy: 'keyboard-interactive' }),
      startSshServer(),
    ]);
    // The results of the two stops are dropped, so the callback gives nothing back.
    onTestFinished(async () => void (await Promise.all([jump.stop(), inner.stop()])));
    for (const one of [jump, inner]) one.trustIn(dataDir);
    mkdirSync(join(inner.home, 'behind'));
    await page.evaluate(
      async ([outer, access]) => {
        await window.terminal.add({ ...outer, name: '跳板', osType: 0 });
        // The second host needs the id of the first, which is looked up by name in the saved list
        // after adding it.
        const saved = await window.terminal.list();
        const hosts = saved.ok ? saved.data.ungroupedTerminals : [];
        const jumpId = hosts.find(({ name }) => name === '跳板')?.id ?? '';
        await window.terminal.add({ ...access, jumpId, proxyType: 2, name: '内网', osType: 0 });
      },
      [accessTo(jump, { pass: '' }), accessByKey(inner)] as const,
    );
    await page.getByRole('treeitem', { name: '内网' }).dblclick();
    const answer = page.getByRole('dialog', { name: label('trust.login.title') }).getByRole('textbox');
    await answer.fill(jump.password ?? '');
    await answer.press('Enter');
    await page.locator('.sftp-explorer:visible').getByText('behind', { exact: true }).waitFor();
    await page.getByRole('button', { name: label('terminal.monitor.Monitor') }).click();
    await page.locator('h2:visible', { hasText: 'CPU' }).waitFor();
    await page.locator('.pane:visible').click();
    await page.keyboard.press('Control+Shift+T');
    // The file appears in the home of the inner server only if the second terminal really runs
    // there, behind the jump host.
    await page.keyboard.type('touch by-second');
    await page.keyboard.press('Enter');
    await expect.poll(() => existsSync(join(inner.home, 'by-second'))).toBe(true);
    // Splitting gives one piece more than there are matches, so 2 pieces mean that the jump host
    // accepted a single login for everything.
    expect(jump.log().split('Accepted')).toHaveLength(2);
  },
);
