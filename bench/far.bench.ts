// A server at the other end of a satellite: 600 ms there and back, 1 Mbit/s, and lost packets. Beside OpenSSH's own
// clients over the same line.
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { HostAccess } from '../src/types/saved_host';
import { startFarLine } from '../test/peers/far_line';
import { startSlowLine } from '../test/peers/slow_line';
import { accessByKey, PROMPT, startSshServer } from '../test/peers/sshd';
import { openMoves } from './file_moves';
import { startMeasuredProgram } from './measured_program';
import { OpenSftpClient, OpenSshClient } from './open_ssh';
import { compare } from './report';
import { openTypedPane } from './typed_pane';

/** In each direction. */
const WAY_MS = 300;
/**
 * 125,000 bytes are 1,000,000 bits, the 1 Mbit/s of the line. The file of 3 MB therefore needs at
 * least 24 seconds in either direction, and that leaves time to type beside it.
 */
const BYTES_A_SECOND = 125_000;
/** Packets of which one is lost. */
const LOSS_EVERY = 200;
/** Until a prompt stands at the other end. */
const LOGIN_MS = 15_000;
const KEYS = 20;
const GOAL = 'at most 20 ms more';
const LOGINS = 3;
const FILE_MB = 3;

type Times = [ours: number[], theirs: number[]];

const near = await startSshServer();
/**
 * The two lines stand one behind the other: a client reaches the slow one, which leads to the far
 * one, which leads to the server. Each is started with the port of the one behind it, so this
 * order is fixed.
 */
const far = await startFarLine(near.port, WAY_MS);
const line = await startSlowLine(far.port, BYTES_A_SECOND, LOSS_EVERY);
/**
 * Everything but the port stays as the server gave it, so both sides log in with the same data and
 * pass through both lines.
 */
const server = { ...near, port: line.port };
const program = await startMeasuredProgram();
// The key is noted under the port of the slow line, since that is the one the program connects to.
// It has to be there before the first login.
appendFileSync(
  join(program.dataDir, 'known_hosts'),
  near.hostKeys.map((key) => `[127.0.0.1]:${server.port} ${key}\n`).join(''),
);

const folder = mkdtempSync(join(tmpdir(), 'kv-bench-'));
const file = join(folder, 'file');
writeFileSync(file, Buffer.alloc(FILE_MB * 1e6, 'some text '));
const remote = join(near.home, 'remote');
execFileSync('cp', [file, remote]);
// The copy belongs to whoever runs the benchmark, so it gets the owner of the home folder.
execFileSync('chown', ['--reference', near.home, remote]);

// What the start leaves for later is done by then.
await wait(3000);
await program.watchMain('beside a far server', async () => {
  const pane = await openTypedPane(program, server);
  await wait(LOGIN_MS);
  const client = new OpenSshClient(server);
  await client.untilPrompt();
  const files = new OpenSftpClient(server);
  // One command is answered before any measuring, so that the login of this client does not count
  // in the time of its first transfer.
  await files.time('pwd');
  const move = await openMoves(program, accessByKey(server));

  const logins: Times = [[], []];
  for (let round = 0; round < LOGINS; round++) {
    // The two sides take turns within a round and never log in at the same time, so neither slows
    // the other and a change of the machine's pace meets both.
    logins[0].push(await program.run(timeLogin, { access: accessByKey(server), prompt: PROMPT }));
    const start = performance.now();
    const other = new OpenSshClient(server);
    await other.untilPrompt();
    logins[1].push(performance.now() - start);
    other.close();
  }
  compare('first prompt', ...logins, 1.2);

  // The pane is asked for the whole line: after the third key that is the prompt and `xxx`. The
  // count starts at one on each call, so the line must be empty before it.
  const typeOurs = () =>
    typeKeys((typed) => pane.timeDrawn(PROMPT + 'x'.repeat(typed), () => pane.press('x')));
  const typeTheirs = () => typeKeys(() => client.time('x', 'x'));
  compare('typed key to character', await typeOurs(), await typeTheirs(), GOAL);
  // Clears the 20 characters of the first run. Otherwise the second run would wait for one `x`
  // after the prompt where 21 stand.
  await pane.press('ctrl+u');

  // Keys go on meanwhile, as many as there is time for.
  const ourUpload = move('upload', near.home, file);
  // The upload has been asked for but is not awaited yet, so these keys share the line with it.
  const ourKeys = await typeOurs();
  const ourTime = await ourUpload;
  // Starts after our upload has ended, since both at once would halve the line for each.
  const theirUpload = files.time(`put ${file} ${near.home}/theirs`);
  const theirKeys = await typeTheirs();
  compare(`${FILE_MB} MB up`, [ourTime], [await theirUpload], 1.2);
  compare('typed key beside it', ourKeys, theirKeys, GOAL);
  const download = await move('download', folder, remote);
  compare(`${FILE_MB} MB down`, [download], [await files.time(`get ${remote} ${folder}/theirs`)], 1.2);
  client.close();
  files.close();
});

await program.stop();
line.close();
far.close();
await near.stop();
rmSync(folder, { recursive: true });

/**
 * A key is pressed once the one before it has been answered, so the times do not overlap and a
 * slow key does not add to the next.
 */
async function typeKeys(type: (typed: number) => Promise<number>): Promise<number[]> {
  const times: number[] = [];
  for (let typed = 1; typed <= KEYS; typed++) times.push(await type(typed));
  return times;
}

/** Runs in the page: from a click on a server to its first prompt. */
async function timeLogin({ access, prompt }: { access: HostAccess; prompt: string }): Promise<number> {
  const start = performance.now();
  // The listener stands before the connection is asked for, so a prompt that arrives ahead of the
  // answer is not missed.
  const hasPrompt = new Promise<void>((done) => {
    const stop = window.ssh_callbacks.on((event) => {
      if (event.type !== 'data' || !event.message.includes(prompt)) return;
      stop();
      done();
    });
  });
  const opened = await window.ssh.connection(access);
  if (!opened.ok) throw new Error(opened.error);
  await hasPrompt;
  // Taken before the session is closed, so that closing does not count.
  const took = performance.now() - start;
  await window.ssh.disconnect(opened.data);
  return took;
}
