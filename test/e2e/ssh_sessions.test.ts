/*
 * Opens SSH sessions through the program's own page interface, over each kind of login and route,
 * and judges them by the events that come back. A listener set up before the tests gathers all
 * events in the page; `eventsOf` picks out those of one session, and the tests read text and
 * statuses from them. The first test must stay first, as it answers the question about `server` on
 * which the later ones rely.
 */
import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type HostAccess, HostAuth, HostRoute } from '../../src/types/saved_host';
import type { SshEvent } from '../../src/types/ssh_event';
import { startSocksProxy, type TestProxy } from '../peers/proxies';
import { accessByKey, accessTo, PROMPT, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { removeFolder } from '../remove_folder';
import { label } from './label';
import { type Program, startProgram } from './program';

const home = mkdtempSync(join(tmpdir(), 'kv-sessions-'));
let program: Program;
let server: SshServer;
/** Asks for its password as a question, hangs up on a wrong one, and is behind the jump host and the proxy. */
let asking: SshServer;
let proxy: TestProxy;

/** From the second start on the program runs code that the first one has compiled. */
async function startTwice(): Promise<Program> {
  const first = await startProgram({ home });
  // Stopping before this folder exists would leave the second start nothing to reuse.
  await until(() => expect(existsSync(join(first.dataDir, 'compiled-code'))).toBe(true));
  await first.stop();
  return startProgram({ home });
}

beforeAll(async () => {
  [program, server, asking, proxy] = await Promise.all([
    startTwice(),
    startSshServer(),
    startSshServer({ passwordBy: 'keyboard-interactive', config: ['MaxAuthTries 1'] }),
    startSocksProxy({
      login: { username: 'proxy', password: 'user' },
      names: { 'behind.proxy': '127.0.0.1' },
    }),
  ]);
  // Only this server is made known; `server` is left out so that the first test gets its question.
  asking.trustIn(program.dataDir);
  const database = new Sqlite(join(program.dataDir, 'db/app.db'));
  // Builds the statement from the keys of the row: `id` and `au_type` give `(id, au_type) VALUES
  // (?, ?)`. Keys and values come in the same order, so each mark gets its own value.
  const add = (table: string, row: Record<string, unknown>) => {
    const columns = Object.keys(row);
    const marks = columns.map(() => '?').join(', ');
    database
      .prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${marks})`)
      .run(Object.values(row));
  };
  add('terminal_credentials', { id: 'key', au_type: 1, user: server.user, private_key: server.privateKey });
  add('proxies', {
    id: 'socks',
    host: proxy.host,
    port: proxy.port,
    protocol: 2,
    user: 'proxy',
    pass: 'user',
  });
  // Reached directly whatever its own way is.
  const jump = { id: 'jump', host: server.host, port: server.port, proxy_type: 2, jump_id: 'nowhere' };
  // `credential_id` must match the id of the credential added above.
  add('terminals', { ...jump, au_type: 2, credential_id: 'key' });
  database.close();
  // Listens before any session is opened, so that no early event is missed.
  await program.page.evaluate(() => {
    const events: unknown[] = [];
    Object.assign(window, { sshEvents: events });
    for (const name of ['ssh_callbacks', 'sftp_callbacks', 'monitoring_callbacks'] as const)
      window[name].on((event) => events.push(event));
  });
});
afterAll(async () => {
  // The program ends before its folder is removed.
  await Promise.all([program.stop(), server.stop(), asking.stop(), proxy.close()]);
  removeFolder(home);
});

/**
 * Gives the id of the session or the text of the error, both as a string. After an error no event
 * matches, and the waits that follow run out.
 */
async function open(fields: HostAccess, kind: 'ssh' | 'sftp' | 'monitoring' = 'ssh'): Promise<string> {
  const result = await program.page.evaluate(([one, access]) => window[one].connection(access), [
    kind,
    fields,
  ] as const);
  return result.ok ? result.data : result.error;
}

/**
 * Fetches the whole list each time, so every call sees what has come in since the last one.
 */
async function eventsOf(id: string): Promise<SshEvent[]> {
  const all = await program.page.evaluate(() => (window as unknown as { sshEvents: SshEvent[] }).sshEvents);
  return all.filter(({ termId }) => termId === id);
}

/**
 * Output arrives in pieces, and a prompt may be split between two of them, so they are joined
 * before the search.
 */
const textOf = async (id: string) =>
  (await eventsOf(id)).flatMap((event) => (event.type === 'data' ? event.message : [])).join('');
const statusesOf = async (id: string) => (await eventsOf(id)).filter((event) => event.type === 'status');

test('the first session asks about the server in the page, the second one no more', async () => {
  const field = program.page.getByRole('textbox').first();
  await field.focus();
  const id = await open(accessByKey(server));
  await program.page.getByText(/^SHA256:/).waitFor();
  // Must be looked at before the click: as long as the question is open, nobody may have logged
  // in.
  expect(server.log()).not.toContain('Accepted');
  await program.page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await until(async () => expect(await textOf(id)).toContain(PROMPT));
  // Whoever opened a terminal goes on typing in it.
  await until(async () => expect(await field.evaluate((one) => one === document.activeElement)).toBe(true));
});

const NEEDS_PASSWORDS = 'only root can start a server with users of its own';

// The accesses are functions because this table is built when the module loads, before `beforeAll`
// has started the servers.
test.for<[string, () => HostAccess]>([
  ['password', () => accessTo(server)],
  ['password that the server asks for', () => accessTo(asking)],
  ['private key', () => accessByKey(server)],
  [
    'locked private key',
    () => accessTo(server, { auType: HostAuth.privateKey, pass: '', ...server.lockedKey }),
  ],
  ['stored credential', () => accessTo(server, { auType: HostAuth.credential, credentialId: 'key' })],
  [
    'SOCKS5 proxy',
    () => accessTo(asking, { host: 'behind.proxy', proxyType: HostRoute.proxy, proxyId: 'socks' }),
  ],
  ['jump host', () => accessTo(asking, { proxyType: HostRoute.jumpHost, jumpId: 'jump' })],
])('%s: a prompt that takes keys', async ([name, fields], { skip }) => {
  // Without a password on the server only the private key can be tried.
  skip(!server.password && name !== 'private key', NEEDS_PASSWORDS);
  const id = await open(fields());
  // This case reaches the server under the name `behind.proxy`, which is not known yet, so it
  // alone brings up the question.
  if (name === 'SOCKS5 proxy')
    await program.page.getByRole('button', { name: label('trust.unknown.trust') }).click();
  await until(async () => expect(await textOf(id)).toContain(PROMPT));
  await program.page.evaluate((session) => window.ssh.input(session, 'echo $((6 * 7))\r'), id);
  // The echoed input holds `6 * 7` but no 42, so this is the shell's answer.
  await until(async () => expect(await textOf(id)).toContain('42\r\n'));
  await program.page.evaluate((session) => window.ssh.disconnect(session), id);
  expect((await statusesOf(id)).map((event) => event.status)).toEqual([0, 1]);
});

test.for<[string, () => HostAccess]>([
  ['password', () => accessTo(server, { pass: 'wrong' })],
  ['password that the server asks for', () => accessTo(asking, { pass: 'wrong' })],
])(
  'a wrong %s is refused once for a terminal, its files and its monitor, and each says so once',
  async ([name, fields], { skip }) => {
    // The plain wrong password is refused either way, so that case also runs without root.
    skip(!server.password && name !== 'password', NEEDS_PASSWORDS);
    // Counts over both servers, as a case uses only one of them. The split gives one more than the
    // failures, which the comparison evens out.
    const failures = () => `${server.log()}${asking.log()}`.split('Failed').length;
    const before = failures();
    // Opened together, so that all three want the same login while it is still being tried.
    const ids = await Promise.all(
      (['monitoring', 'ssh', 'sftp'] as const).map((kind) => open(fields(), kind)),
    );
    for (const id of ids) {
      await until(async () => expect(await statusesOf(id)).toHaveLength(2));
      expect((await statusesOf(id)).at(-1)).toMatchObject({ status: 4, level: 'client-authentication' });
    }
    // Three attempts would give `before + 3`; a single one has to answer for all three.
    expect(failures()).toBe(before + 1);
  },
);

test('a server that stands still is told, and its session goes on with it', async () => {
  // Set before the connection is opened, so that the session starts with the short interval.
  await program.page.evaluate(async () => {
    await window.settings.setTerminalKeepAliveInterval(1);
    await window.settings.setTerminalKeepAliveStatus(1);
  });
  // A server of its own, as freezing the shared one would stop its other sessions as well.
  const frozen = await startSshServer();
  frozen.trustIn(program.dataDir);
  const id = await open(accessByKey(frozen));
  await until(async () => expect(await textOf(id)).toContain(PROMPT));
  frozen.freeze();
  // Status 5 reports the silence without ending the session.
  await until(async () => expect((await statusesOf(id)).map(({ status }) => status)).toEqual([0, 1, 5]));
  frozen.thaw();
  // A second 1 under the same id, with no 0 before it, means that the session went on and was not
  // opened anew.
  await until(async () => expect((await statusesOf(id)).map(({ status }) => status)).toEqual([0, 1, 5, 1]));
  await program.page.evaluate((session) => window.ssh.input(session, 'echo $((6 * 7))\r'), id);
  await until(async () => expect(await textOf(id)).toContain('42\r\n'));
  await frozen.stop();
});
