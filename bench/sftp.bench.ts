// Files and folders over SSH, from the question about conflicts to the end, beside OpenSSH's own client.
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { accessByKey, PROMPT, startSshServer } from '../test/peers/sshd';
import { openMoves } from './file_moves';
import { startMeasuredProgram } from './measured_program';
import { argumentsFor } from './open_ssh';
import { compare, compareSlowest } from './report';
import { openTypedPane } from './typed_pane';

/**
 * The timed transfers are run in turn by the program and by the sftp command, against a server on
 * this machine whose home is also reachable as a plain folder. Data is made first, then the
 * program, its terminal and its file transfers are opened. Keys are timed at rest and beside
 * downloads, then one large file and two folders go both ways, while a timer keeps the highest
 * memory seen.
 */
const FILE_ROUNDS = 3;
const FILE_MB = 1024;
const FOLDERS = 100;
const FILES_EACH = 100;
const PICTURES = 110;
const PICTURE_MB = 4;
const AT_ONCE = 5;
const KEYS = 60;

const server = await startSshServer();
const local = mkdtempSync(join(tmpdir(), 'kv-bench-'));
const remote = join(server.home, 'files');
mkdirSync(remote);
// The path goes in as `$0`, so the shell never parses it. Random bytes leave nothing to gain from
// compression.
execFileSync('sh', ['-c', `head -c ${FILE_MB}M /dev/urandom > "$0"`, join(remote, 'file')]);
const many = join(local, 'many');
for (let folder = 0; folder < FOLDERS; folder++) {
  mkdirSync(join(many, `${folder}`), { recursive: true });
  for (let file = 0; file < FILES_EACH; file++) {
    // Even the shortest text, 14 characters for `0 0 some text `, gives 4200 after 300 repeats, so
    // each file is cut to exactly 4096 bytes.
    writeFileSync(
      join(many, `${folder}`, `${file}`),
      `${folder} ${file} some text `.repeat(300).slice(0, 4096),
    );
  }
}
const pictures = join(local, 'pictures');
mkdirSync(pictures);
for (let at = 0; at < PICTURES; at++)
  writeFileSync(join(pictures, `${at}.jpg`), randomBytes(PICTURE_MB * 2 ** 20));
// This process made the files under its own account, so they are handed to the owner of the
// server's home.
execFileSync('chown', ['-R', '--reference', server.home, remote]);

const program = await startMeasuredProgram();
server.trustIn(program.dataDir);
const { press, timeDrawn } = await openTypedPane(program, server);

const ours = await openMoves(program, accessByKey(server));

/**
 * The time includes starting sftp and logging in. In batch mode a failed transfer ends sftp with
 * an error, which throws here instead of counting as a fast run. The call blocks this process, so
 * the memory timer takes no samples meanwhile.
 */
async function theirs(command: string): Promise<number> {
  const inBatch = ['-q', '-b', '-', '-P', `${server.port}`];
  const start = performance.now();
  execFileSync('sftp', [...argumentsFor(server), ...inBatch, `${server.user}@127.0.0.1`], {
    input: command,
    stdio: ['pipe', 'ignore', 'inherit'],
  });
  return performance.now() - start;
}

type Times = [ours: number[], theirs: number[]];

/**
 * mkdtemp lets only the owner in, so without the change of owner a folder on the server's side
 * would be closed to its user.
 */
function newFolder(parent: string): string {
  const folder = mkdtempSync(join(parent, 'to-'));
  execFileSync('chown', ['--reference', parent, folder]);
  return folder;
}

/** Each time into a new folder, as a person's first transfer goes. */
async function alternate(rounds: number, direction: 'upload' | 'download', path: string): Promise<Times> {
  const times: Times = [[], []];
  for (let round = 0; round < rounds; round++) {
    await inNewFolders(direction, (folders) => measure(times, direction, path, folders));
  }
  return times;
}

/** Once where nothing is, and once more over what then stands there. */
async function alternateFolder(direction: 'upload' | 'download', path: string): Promise<[Times, Times]> {
  const [fresh, over]: [Times, Times] = [
    [[], []],
    [[], []],
  ];
  await inNewFolders(direction, async (folders) => {
    // The order matters: this run leaves behind the files that the next one, into the same two
    // folders, has to replace.
    await measure(fresh, direction, path, folders, '-r');
    await measure(over, direction, path, folders, '-r');
  });
  return [fresh, over];
}

type Folders = [ours: string, theirs: string];

async function inNewFolders(direction: 'upload' | 'download', use: (folders: Folders) => Promise<void>) {
  // The new folders belong on the receiving side. They go away after each use, so copies of 1 GiB
  // don't pile up over the rounds.
  const parent = direction === 'upload' ? remote : local;
  const folders: Folders = [newFolder(parent), newFolder(parent)];
  await use(folders);
  for (const folder of folders) rmSync(folder, { recursive: true });
}

async function measure(
  times: Times,
  direction: 'upload' | 'download',
  path: string,
  [mine, other]: Folders,
  recursive = '',
): Promise<void> {
  times[0].push(await ours(direction, mine, path));
  const verb = direction === 'upload' ? 'put' : 'get';
  times[1].push(await theirs(`${verb} ${recursive} ${path} ${other}/\n`));
}

/** In MiB, of the main process. */
function memory(): number {
  const status = readFileSync(`/proc/${program.process.pid}/status`, 'utf8');
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024;
}
/**
 * Taken with the terminal and the transfers already open, so what those need isn't counted as
 * growth.
 */
const memoryBefore = memory();
let mostMemory = 0;
const watch = setInterval(() => {
  mostMemory = Math.max(mostMemory, memory());
}, 100);

/**
 * The third key, for example, waits for the prompt followed by `xxx`. Ctrl+U empties the line at
 * the end, because the next call expects to start from a bare prompt.
 */
async function typeKeys(count: number): Promise<number[]> {
  const times: number[] = [];
  for (let typed = 1; typed <= count; typed++) {
    times.push(await timeDrawn(PROMPT + 'x'.repeat(typed), () => press('x')));
    await wait(50);
  }
  await press('ctrl+u');
  return times;
}
const idle = await typeKeys(KEYS);
const target = newFolder(local);
/**
 * Hard links give five names to one file without taking up more disk, and the copies don't collide
 * in the shared target. The downloads aren't awaited here, so they run together while the keys
 * below are typed.
 */
const moving = Array.from({ length: AT_ONCE }, (_, at) => {
  linkSync(join(remote, 'file'), join(remote, `file${at}`));
  return ours('download', target, join(remote, `file${at}`));
});
const busy = await typeKeys(KEYS);
// Nothing may still be transferring when the comparisons below begin.
await Promise.all(moving);
rmSync(target, { recursive: true });
compareSlowest(`typed key beside ${AT_ONCE} downloads`, busy, idle, 'at most 30 ms more');

const file = join(remote, 'file');
compare(`${FILE_MB} MB down`, ...(await alternate(FILE_ROUNDS, 'download', file)), 1.05);
execFileSync('cp', [file, join(local, 'file')]);
compare(`${FILE_MB} MB up`, ...(await alternate(FILE_ROUNDS, 'upload', join(local, 'file'))), 0.8);
for (const [what, folder, goals] of [
  [`folder of ${FOLDERS * FILES_EACH} files`, many, [0.5, 0.8]],
  [`folder of ${PICTURES} pictures`, pictures, [1.2, 1.2]],
] as const) {
  // The upload reads the local folder and the download needs the same one on the server, so it is
  // copied there, again with its owner set.
  execFileSync('cp', ['-r', folder, remote]);
  const there = join(remote, basename(folder));
  execFileSync('chown', ['-R', '--reference', remote, there]);
  for (const [direction, path] of [
    ['upload', folder],
    ['download', there],
  ] as const) {
    const [fresh, over] = await alternateFolder(direction, path);
    compare(`${what}, ${direction}`, ...fresh, goals[0]);
    compare(`${what}, ${direction} over one that stands`, ...over, goals[1]);
  }
}
// Has to come before the program stops, since the timer reads the status of its process.
clearInterval(watch);
console.log(`memory: ${Math.round(mostMemory - memoryBefore)} MiB more at most (goal: 200)`);

await program.stop();
await server.stop();
rmSync(local, { recursive: true });
