/*
 * Runs the updater against a local HTTP server that answers both as the cloud and as the feed,
 * with real signatures, archives and files. Before each test an installed copy and a signed newer
 * release are made anew; a test then changes what is served or what lies in the folder, and looks
 * at the events and files that follow. The restart module is mocked and the shell is a plain
 * object, so no update ends this process. The tests share the variables at the top, so they can't
 * run at the same time.
 */
import { spawn } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { create } from 'tar';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { until } from '../../../test/peers/until';
import { buildSettings } from '../../common/build_settings';
import { common, requireHandle } from '../../common/common';
import { startAgainAtEnd } from '../../common/restart';
import type { Shell } from '../../shell/types';
import { type UpdateEvent, UpdateStatus } from '../../types/app_update';
import { isLaterVersion } from '../version_order';
import { AppUpdate } from './app_update';
import { signedText } from './feed';

// The real module waits for the end of this process.
vi.mock(import('../../common/restart'));

const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const platform = `${process.platform}-${process.arch}`;
let folder: string;
/**
 * Answers by path: a Buffer goes out as it is, any other object as JSON, and a path without an
 * entry gets 404. The two words give a body that breaks off and one that never ends.
 */
let served: Map<string, Buffer | object | 'cut' | 'silent'>;
let server: Server;
let address: string;
let events: UpdateEvent[];
let updater: AppUpdate;

beforeAll(async () => {
  server = createServer((request, response) => {
    const answer = served.get(request.url ?? '');
    // The connection is destroyed only after the first piece, so that the request succeeds and the
    // body fails. Destroying it at once would test an unreachable service, not an interrupted
    // download.
    if (answer === 'cut') response.write('part', () => response.destroy());
    else if (answer === 'silent') response.write('part');
    else if (!answer) response.writeHead(404).end();
    else response.end(Buffer.isBuffer(answer) ? answer : JSON.stringify(answer));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  buildSettings.api = address;
});
afterAll(() => server.close());

/** Makes an installed copy of version 3.2.0, and a feed with a newer one. */
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'kv-update-test-'));
  const appPath = join(folder, 'program');
  makeRelease(appPath, '1');
  const resourcesPath = join(appPath, 'dist/1/resources');
  mkdirSync(resourcesPath);
  writeFileSync(join(resourcesPath, 'update_key.pem'), publicKey.export({ type: 'spki', format: 'pem' }));
  // A new map keeps one test's damage from the next. As text, 3.10.0 would sort before 3.2.0, so
  // an update is found only if the parts are compared as numbers.
  served = new Map<string, Buffer | object | 'cut' | 'silent'>([
    [
      '/client/last_version',
      { code: 1000, message: '', data: { version: '3.10.0', url: `${address}/feed` } },
    ],
  ]);
  await offer(makeRelease(join(folder, 'next'), '2'));
  common.shell = {
    facts: {
      appPath,
      resourcesPath,
      userData: join(folder, 'data'),
      version: '3.2.0',
      platform: process.platform,
    },
    quit: vi.fn(),
  } as unknown as Shell;
  events = [];
  return () => rmSync(folder, { recursive: true, force: true });
});

/** Packs a release as the release script does, with a shell script in place of Node. */
function makeRelease(at: string, build: string, node = 'exit 0'): string {
  const main = join(at, 'dist', build, 'main');
  for (const part of [main, join(at, 'bin'), join(at, 'scripts')]) mkdirSync(part, { recursive: true });
  writeFileSync(join(at, 'dist/current'), `dist/${build}/node\n${build}\n`);
  // The updater tries this before it accepts a build: exit 0 lets it pass, and what a failing one
  // writes to its error output ends up in the message.
  writeFileSync(join(at, 'dist', build, 'node'), `#!/bin/sh\n${node}\n`, { mode: 0o755 });
  const launcher = `#!/bin/sh\necho "${build} $*" > '${join(folder, 'started')}'\n`;
  writeFileSync(join(at, 'bin/kv-term'), launcher, { mode: 0o755 });
  return at;
}

async function offer(release: string): Promise<void> {
  const file = join(folder, 'next.tar.gz');
  await create({ gzip: true, cwd: release, file }, ['.']);
  const archive = readFileSync(file);
  const sha512 = createHash('sha512').update(archive).digest('hex');
  served.set('/feed/next.tar.gz', archive);
  publish({ version: '3.10.0', file: 'next.tar.gz', size: archive.length, sha512 });
}

/**
 * Without a second argument the record is signed as it stands. With one, the signature belongs to
 * that other record, and so doesn't fit what is served.
 */
function publish(release: Parameters<typeof signedText>[0], signed = release): void {
  const signature = sign(null, Buffer.from(signedText(signed)), privateKey).toString('base64');
  served.set(`/feed/latest-${platform}.json`, { ...release, signature });
}

const published = () => served.get(`/feed/latest-${platform}.json`) as Parameters<typeof signedText>[0];

async function run(): Promise<UpdateEvent> {
  updater = new AppUpdate(requireHandle('shell'), (event) => events.push(event));
  await updater.start();
  const ends: number[] = [UpdateStatus.DOWNLOADED, UpdateStatus.ERROR, UpdateStatus.NO_AVAILABLE];
  return until(() => {
    const last = events.at(-1);
    if (!last || !ends.includes(last.status)) throw new Error('still running');
    return last;
  });
}

test('a genuine newer version is tried by the next start, and what runs loses no file to it', async () => {
  const before = files(join(folder, 'program'));
  expect(await run()).toMatchObject({ status: UpdateStatus.DOWNLOADED });
  // These are checking, available, downloading and downloaded. The archive is tiny and arrives in
  // one piece, so there is one progress event; if it came in two, the list would be longer.
  expect(events.map((event) => event.status)).toEqual([0, 4, 1, 2]);
  expect(events[2]).toMatchObject({ progress: '100.00', message: '下载进度：100.00%' });
  const installed = join(folder, 'program');
  expect(readFileSync(join(installed, 'dist/next'), 'utf8')).toBe('dist/2/node\n2\n');
  expect(readFileSync(join(installed, 'dist/current'), 'utf8')).toBe('dist/1/node\n1\n');
  expect(readFileSync(join(installed, 'bin/kv-term'), 'utf8')).toContain('"2 $*"');
  expect(files(installed)).toEqual([...before, 'dist/2', 'dist/2/main', 'dist/2/node', 'dist/next'].sort());
  // The update isn't unpacked again if the person asks once more while the program is about to end.
  await updater.start();
  expect(events.at(-1)).toMatchObject({ status: UpdateStatus.DOWNLOADED });
  await until(() => expect(common.shell?.quit).toHaveBeenCalled());
  expect(startAgainAtEnd).toHaveBeenCalledWith(join(folder, 'data'));
});

const files = (at: string) => readdirSync(at, { recursive: true }).map(String).sort();

test('a program that is worked with meanwhile goes on, and a later end is one, until the update is asked for again', async () => {
  // The mock is shared by the tests, so a call from the one before would count below.
  vi.mocked(startAgainAtEnd).mockClear();
  const running = run();
  await until(() => expect(events.length).toBeGreaterThan(0));
  // The first event shows that the update is under way. Leaving now doesn't stop the download or
  // the installation, only the quit that would follow.
  updater.leave();
  expect(await running).toMatchObject({ status: UpdateStatus.DOWNLOADED });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await updater.start();
  // The timer is already set, but it asks whether the update is still awaited only when it fires.
  updater.leave();
  vi.runAllTimers();
  expect(common.shell?.quit).not.toHaveBeenCalled();
  expect(startAgainAtEnd).not.toHaveBeenCalled();
  await updater.start();
  vi.runAllTimers();
  vi.useRealTimers();
  expect(common.shell?.quit).toHaveBeenCalledOnce();
});

// The damage is a function because the table is built before beforeEach has made anything to
// damage. Zeros of the promised size get past the size check and fail on the digest, while a
// single byte more is refused for its size. The name that leads elsewhere is properly signed, so
// only the check of the name can refuse it.
test.each([
  [
    'a record that was changed after signing',
    () => publish({ ...published(), file: 'other.tar.gz' }, published()),
    '签名无效',
  ],
  [
    'a file that is not the one promised',
    () => served.set('/feed/next.tar.gz', Buffer.alloc(published().size)),
    '校验失败',
  ],
  [
    'a file that goes on and on',
    () => served.set('/feed/next.tar.gz', Buffer.alloc(published().size + 1)),
    '大小不符',
  ],
  ['a name that leads elsewhere', () => publish({ ...published(), file: '../next.tar.gz' }), '无法识别'],
  [
    'a copy that can only be unpacked in part',
    async () => {
      const parts = join(folder, 'parts');
      mkdirSync(join(parts, 'a'), { recursive: true });
      writeFileSync(join(parts, 'a/b'), 'below');
      writeFileSync(join(parts, 'c'), 'beside');
      // This file has the name of a folder that a later entry needs.
      const file = join(folder, 'parts.tar.gz');
      const onWriteEntry = (entry: { path: string }) => {
        if (entry.path === 'c') entry.path = 'a';
      };
      // The order matters: c is written first, under the name a, and then a/b needs a folder where
      // that file already is. Size, digest and signature are all right, so the failure comes only
      // while unpacking, with something already written.
      await create({ gzip: true, cwd: parts, file, onWriteEntry }, ['c', 'a/b']);
      const archive = readFileSync(file);
      const sha512 = createHash('sha512').update(archive).digest('hex');
      served.set('/feed/next.tar.gz', archive);
      publish({ version: '3.10.0', file: 'next.tar.gz', size: archive.length, sha512 });
    },
    'a',
  ],
  [
    'a version that was made for another system',
    () => offer(makeRelease(join(folder, 'other'), '3', 'echo "node: GLIBC_9 not found" >&2; exit 1')),
    '无法在此系统上运行，当前版本保持不变：node: GLIBC_9 not found',
  ],
  ['a connection that is cut', () => served.set('/feed/next.tar.gz', 'cut'), '下载中断'],
  [
    'the login page of a network',
    () => served.set(`/feed/latest-${platform}.json`, Buffer.from('<html>')),
    '更新信息无法识别',
  ],
  ['no feed', () => served.delete(`/feed/latest-${platform}.json`), '404'],
  ['a working tree', () => rmSync(join(folder, 'program/dist/1/resources/update_key.pem')), '不是安装版本'],
  ['no address', () => served.set('/client/last_version', { code: 1000, data: {} }), '获取更新地址失败'],
])('refused, with nothing left behind: %s', async (_case, damage, message) => {
  await damage();
  // Taken after the damage, since a case may itself delete a file from the installed copy.
  const before = files(join(folder, 'program'));
  expect(await run()).toMatchObject({
    status: UpdateStatus.ERROR,
    message: expect.stringContaining(message),
  });
  expect(files(join(folder, 'program'))).toEqual(before);
  // The folder is missing if the update was refused before the download. Otherwise it must be
  // empty.
  const downloads = join(folder, 'data/updates');
  expect(existsSync(downloads) ? readdirSync(downloads) : []).toEqual([]);
});

test('a download that falls silent ends, as nobody can leave it', async () => {
  served.set('/feed/next.tar.gz', 'silent');
  // Has to come before run, or the limit on silence would be a real timer that can't be moved
  // forward.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const ended = run();
  // Waits for the first piece, so that the limit being tested is the download's and not that of
  // the record before it. It is 30 seconds, and 31 pass.
  await until(() => expect(events.at(-1)).toMatchObject({ status: UpdateStatus.DOWNLOADING }));
  vi.advanceTimersByTime(31_000);
  expect(await ended).toMatchObject({ status: UpdateStatus.ERROR, message: '更新服务没有响应' });
});

test('an older version in the feed is no update', async () => {
  // The cloud still names 3.10.0, so the updater goes on to the feed. The record there is genuine,
  // and its version alone decides.
  publish({ ...published(), version: '3.1.9' });
  expect(await run()).toMatchObject({ status: UpdateStatus.NO_AVAILABLE });
});

test('a copy from before builds were whole gets the new one once it has ended, and keeps its own', async () => {
  const installed = join(folder, 'program');
  const release = join(folder, 'next');
  const workplace = join(folder, 'workplace');
  mkdirSync(workplace);
  copyFileSync(join(String(process.env.VITE_THREADS), 'builds.cjs'), join(release, 'dist/2/main/builds.cjs'));
  // Plays the running program, whose end the script has to wait for.
  const program = spawn('sleep', ['60']);
  const script = resolve('scripts/replace_installation.mjs');
  const args = [script, String(program.pid), installed, release, 'restart', workplace, '--data-dir=a b'];
  const replacement = spawn(process.execPath, args);
  // Gives the script time to act too early. Nothing may be installed while the program lives.
  await new Promise((wait) => setTimeout(wait, 300));
  expect(existsSync(join(installed, 'dist/next'))).toBe(false);
  program.kill();
  await until(() => expect(readFileSync(join(folder, 'started'), 'utf8')).toBe('2 --data-dir=a b\n'));
  await until(() => expect(replacement.exitCode).toBe(0));
  expect(files(installed)).toEqual(expect.arrayContaining(['dist/1/node', 'dist/2/node', 'dist/next']));
  expect([release, workplace].filter((path) => existsSync(path))).toEqual([]);
});

// Parts count as numbers, in the beta's number too, and a beta comes before its own release but
// after the release before that. Equal versions give false, so the updater doesn't install the
// same version again.
test.each([
  ['3.10.0', '3.9.9', true],
  ['3.2.0', '3.2.0', false],
  ['3.2.0-beta.1', '3.2.0', false],
  ['3.2.0', '3.2.0-beta.1', true],
  ['3.2.0-beta.10', '3.2.0-beta.9', true],
  ['3.2.1-beta.1', '3.2.0', true],
])('%s came out after %s: %s', (version, than, expected) => {
  expect(isLaterVersion(version, than)).toBe(expected);
});
