/**
 * There is a search for each kind of place: servers, FTP sites, this machine and distributions. All get the
 * same folder here, so that none passes over in silence what it doesn't look into.
 */
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { callTool } from '../../../../test/peers/agent_tools';
import { nativeCall } from '../../../../test/peers/native_call';
import { shareServer } from '../../../../test/peers/shared_server';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { wslCall } from '../../../../test/peers/wsl_call';
import { canBeGuest, WslLauncher } from '../../../../test/peers/wsl_launcher';
import { newId } from '../../../common/common';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { addFtpConnection } from '../../ftp/connections';
import { prepareNativeFileOperation } from '../machine/files/operation';
import { prepareWslFileOperation } from '../machine/wsl/files/operation';
import { AgentFileChangeStore } from '../records/file_changes';
import { ftpSearchTool } from './ftp_texts';
import { fileSearchTool } from './server/file_excerpts';

let files: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  files = started;
});

/**
 * Empty until `beforeAll` has run, so `at` may only be called within hooks and tests.
 */
let root = '';
const at = (name: string) => join(root, name);
beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'kv-searched-'));
  // `mkdtempSync` makes a folder that only its owner can enter, but some searches log in under
  // another account.
  chmodSync(root, 0o755);
  for (const name of ['sites', 'available', 'releases', 'releases/41']) mkdirSync(at(name));
  writeFileSync(at('sites/default'), 'proxy_pass here;\n');
  // 250,000 lines of 12 bytes are 3 MB. No list of skipped files below names this log, so a text
  // of that size must be searched.
  writeFileSync(at('sites/app.log'), 'all is well\n'.repeat(250_000));
  writeFileSync(at('sites/old.log.2.gz'), 'packed');
  writeFileSync(at('sites/dump.sql.gz'), 'packed');
  writeFileSync(at('sites/long.txt'), '');
  // Grows the empty file to 67,108,865 bytes, one more than 64 MiB, without writing them.
  truncateSync(at('sites/long.txt'), 64 * 1024 * 1024 + 1);
  writeFileSync(at('available/shop'), 'proxy_pass there;\n');
  mkdirSync(at('guessed'));
  // The value begins with `ghp_a`, so of the two guesses below one matches and the other doesn't.
  writeFileSync(at('guessed/settings'), `API=ghp_a${'Ab1'.repeat(12)}\n`);
  writeFileSync(at('guessed/export'), 'url,password\nhttps://shop/,hunter2\n');
  // A relative link counts from its own folder, so this one leads out of `sites`, to
  // `available/shop`.
  symlinkSync('../available/shop', at('sites/shop'));
  symlinkSync(at('releases/41'), at('sites/current'));
  // This link stays within `sites`. Its target is searched anyway, so it must not turn up among
  // the skipped places.
  symlinkSync('default', at('sites/inside'));
  // Only the owner can enter this folder. Whether the link into it can be followed depends on the
  // login that searches.
  mkdirSync(at('closed'), { mode: 0o700 });
  writeFileSync(at('closed/site'), '');
  symlinkSync('../closed/site', at('sites/a closed one'));
  symlinkSync('/usr/bin/env', at('sites/a program'));
});
afterAll(() => rmSync(root, { recursive: true }));

/**
 * Nothing ever aborts this signal; `execute` just needs one.
 */
const { signal } = new AbortController();
const store = new AgentFileChangeStore();
const launcher = new WslLauncher();
afterAll(() => launcher.remove());

/**
 * Each row has a name, whether the search can run on this machine, and a function that hides how
 * the place is reached. The tests below therefore hold for all places alike.
 */
const searches: [string, boolean, (path: string, query?: string) => Promise<AgentToolResult>][] = [
  ['a server', true, (path, query = 'proxy_pass') => files.call(fileSearchTool, { path, query })],
  [
    'an FTP site',
    canRunFtpServer,
    async (path, query = 'proxy_pass') => {
      // Each search gets a server of its own, which is stopped before the result is returned.
      const server = await startFtpServer();
      const site = addFtpConnection({ ...accessToFtp(server), name: 'Site' }, newId(), true);
      const target = { kind: 'ftp', connectionId: site.id } as const;
      const found = await callTool(ftpSearchTool, { path, query }, [target]);
      await server.stop();
      return found;
    },
  ],
  [
    'this machine',
    true,
    async (path, query = 'proxy_pass') => {
      const request = { path, query };
      const call = await prepareNativeFileOperation(nativeCall(root), 'native_file_search', request, {
        store,
      });
      return call.execute(signal);
    },
  ],
  [
    'a distribution',
    canBeGuest,
    async (path, query = 'proxy_pass') => {
      const request = { path, query };
      const context = await wslCall(launcher, root);
      return (await prepareWslFileOperation(context, 'native_file_search', request, { store })).execute(
        signal,
      );
    },
  ],
];

describe.each(searches)('on %s', (_, canRun, search) => {
  test.runIf(canRun)('a search tells what it has passed over, the likeliest places first', async () => {
    // A log that grows is searched all the same.
    const writing = setInterval(() => appendFileSync(at('sites/app.log'), 'all is well\n'), 1);
    // `finally` stops the writing even if the search fails; otherwise the timer would go on
    // appending during later tests.
    const { ok, data } = await search(at('sites')).finally(() => clearInterval(writing));
    const { notSearched } = data as { notSearched: string[] };
    expect([ok, JSON.stringify(data)]).toEqual([true, expect.stringContaining('proxy_pass here')]);
    // Sorted, because these two may come in either order. The packed log still has to come before
    // the packed dump, which is checked next.
    expect(notSearched.slice(0, 2).sort()).toEqual([at('sites/long.txt'), at('sites/old.log.2.gz')]);
    expect(notSearched[2]).toBe(at('sites/dump.sql.gz'));
    // Some logins can't follow the link into the closed folder.
    const linked = notSearched.slice(3, 6).map((path) => path.replace('/sites/a closed one', '/closed/site'));
    // Links are listed by their targets. Where the target can't be found out, the link's own name
    // stands there, which the line above has turned into the target.
    expect(linked.sort()).toEqual([at('available/shop'), at('closed/site'), at('releases/41')]);
    // With this the whole list is checked: 2 + 1 + 3 + 1 entries, and neither the growing log nor
    // `sites/default` is among them.
    expect(notSearched.slice(6)).toEqual(['/usr/bin/env']);
    // Whoever searches just such a file mustn't hear that there is nothing.
    const packed = await search(at('sites/old.log.2.gz'));
    expect(packed).toMatchObject({ ok: true, data: { notSearched: [at('sites/old.log.2.gz')] } });
  });

  // If a right guess gave another answer than a wrong one, a secret could be found by trying one
  // more letter each time. So both answers must be equal.
  test.runIf(canRun)('no secret can be guessed letter by letter', async () => {
    // Takes out what differs between any two searches: the duration and the query itself, which
    // the answer may repeat.
    const guess = async (name: string, query: string) =>
      JSON.stringify(await search(at(name), query))
        .replace(/"durationMs":\d+/, '')
        .replaceAll(query, '');
    for (const name of ['guessed', 'guessed/settings'])
      expect(await guess(name, 'ghp_a')).toBe(await guess(name, 'ghp_b'));
    for (const name of ['guessed', 'guessed/export'])
      expect(await guess(name, 'hunter2')).toBe(await guess(name, 'hunter3'));
    // Without this, the comparisons above would also pass if these files were never searched. A
    // harmless word finds the line, with its value hidden.
    expect(await guess('guessed', 'API')).toContain('=[redacted]');
  });
});
