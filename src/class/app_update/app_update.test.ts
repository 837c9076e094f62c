import { spawn } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { create } from 'tar';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { until } from '../../../test/peers/until';
import { buildSettings } from '../../common/build_settings';
import { common, requireHandle } from '../../common/common';
import type { Shell } from '../../shell/types';
import { type UpdateEvent, UpdateStatus } from '../../types/app_update';
import { isLaterVersion } from '../version_order';
import { AppUpdate } from './app_update';
import { signedText } from './feed';
import { replaceOnExit } from './installation';

// The real one copies Node and waits for this process to end.
vi.mock(import('./installation'), async (original) => ({ ...(await original()), replaceOnExit: vi.fn() }));

const { publicKey, privateKey } = generateKeyPairSync('ed25519');
const platform = `${process.platform}-${process.arch}`;
let folder: string;
let served: Map<string, Buffer | object | 'cut' | 'silent'>;
let server: Server;
let address: string;
let events: UpdateEvent[];
let updater: AppUpdate;

beforeAll(async () => {
  server = createServer((request, response) => {
    const answer = served.get(request.url ?? '');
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

/** An installed copy of version 3.2.0, and a feed with a newer one. */
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'kv-update-test-'));
  const appPath = join(folder, 'program');
  const next = join(folder, 'next');
  for (const copy of [appPath, next]) mkdirSync(join(copy, 'resources'), { recursive: true });
  writeFileSync(join(appPath, 'resources/update_key.pem'), publicKey.export({ type: 'spki', format: 'pem' }));
  writeFileSync(join(next, 'new.txt'), 'new');
  await create({ gzip: true, cwd: next, file: join(folder, 'next.tar.gz') }, ['.']);
  const archive = readFileSync(join(folder, 'next.tar.gz'));
  const sha512 = createHash('sha512').update(archive).digest('hex');
  served = new Map<string, Buffer | object | 'cut' | 'silent'>([
    [
      '/client/last_version',
      { code: 1000, message: '', data: { version: '3.10.0', url: `${address}/feed` } },
    ],
    ['/feed/next.tar.gz', archive],
  ]);
  publish({ version: '3.10.0', file: 'next.tar.gz', size: archive.length, sha512 });
  common.shell = {
    facts: { appPath, userData: join(folder, 'data'), version: '3.2.0', platform: process.platform },
    quit: vi.fn(),
  } as unknown as Shell;
  events = [];
  return () => rmSync(folder, { recursive: true, force: true });
});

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

test('a genuine newer version is unpacked beside the program, which then ends for it', async () => {
  expect(await run()).toMatchObject({ status: UpdateStatus.DOWNLOADED });
  expect(events.map((event) => event.status)).toEqual([0, 4, 1, 2]);
  expect(events[2]).toMatchObject({ progress: '100.00', message: '下载进度：100.00%' });
  expect(readFileSync(join(folder, 'program.new/new.txt'), 'utf8')).toBe('new');
  expect(vi.mocked(replaceOnExit).mock.calls).toEqual([
    [expect.anything(), join(folder, 'program.new'), [`--data-dir=${join(folder, 'data')}`]],
  ]);
  // Somebody who asks again must not get the new copy unpacked anew while the program ends for it.
  await updater.start();
  expect(events.at(-1)).toMatchObject({ status: UpdateStatus.DOWNLOADED });
  expect(replaceOnExit).toHaveBeenCalledOnce();
  await until(() => expect(common.shell?.quit).toHaveBeenCalled());
});

test('a program that is worked with meanwhile goes on, until the update is asked for again', async () => {
  const running = run();
  await until(() => expect(events.length).toBeGreaterThan(0));
  updater.leave();
  expect(await running).toMatchObject({ status: UpdateStatus.DOWNLOADED });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await updater.start();
  updater.leave();
  vi.runAllTimers();
  expect(common.shell?.quit).not.toHaveBeenCalled();
  await updater.start();
  vi.runAllTimers();
  vi.useRealTimers();
  expect(common.shell?.quit).toHaveBeenCalledOnce();
});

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
      // A file stands where a later entry wants a folder.
      const file = join(folder, 'parts.tar.gz');
      const onWriteEntry = (entry: { path: string }) => {
        if (entry.path === 'c') entry.path = 'a';
      };
      await create({ gzip: true, cwd: parts, file, onWriteEntry }, ['c', 'a/b']);
      const archive = readFileSync(file);
      const sha512 = createHash('sha512').update(archive).digest('hex');
      served.set('/feed/next.tar.gz', archive);
      publish({ version: '3.10.0', file: 'next.tar.gz', size: archive.length, sha512 });
    },
    'a',
  ],
  ['a connection that is cut', () => served.set('/feed/next.tar.gz', 'cut'), '下载中断'],
  [
    'the login page of a network',
    () => served.set(`/feed/latest-${platform}.json`, Buffer.from('<html>')),
    '更新信息无法识别',
  ],
  ['no feed', () => served.delete(`/feed/latest-${platform}.json`), '404'],
  ['a working tree', () => rmSync(join(folder, 'program/resources/update_key.pem')), '不是安装版本'],
  ['no address', () => served.set('/client/last_version', { code: 1000, data: {} }), '获取更新地址失败'],
])('refused, with nothing left behind: %s', async (_case, damage, message) => {
  await damage();
  expect(await run()).toMatchObject({
    status: UpdateStatus.ERROR,
    message: expect.stringContaining(message),
  });
  expect(existsSync(join(folder, 'program.new'))).toBe(false);
  const downloads = join(folder, 'data/updates');
  expect(existsSync(downloads) ? readdirSync(downloads) : []).toEqual([]);
});

test('a download that falls silent ends, as nobody can leave it', async () => {
  served.set('/feed/next.tar.gz', 'silent');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const ended = run();
  await until(() => expect(events.at(-1)).toMatchObject({ status: UpdateStatus.DOWNLOADING }));
  vi.advanceTimersByTime(31_000);
  expect(await ended).toMatchObject({ status: UpdateStatus.ERROR, message: '更新服务没有响应' });
});

test('an older version in the feed is no update', async () => {
  publish({ ...published(), version: '3.1.9' });
  expect(await run()).toMatchObject({ status: UpdateStatus.NO_AVAILABLE });
});

test.each([
  ['in one step', true, true],
  ['in two steps', false, true],
  ['not at all, when the newer one has gone', false, false],
])('the copies change places only after the program has ended, %s', async (_case, hasLibrary, isThere) => {
  const installed = join(folder, 'program');
  const newer = join(folder, 'newer');
  const started = join(folder, 'started');
  const workplace = join(folder, 'workplace');
  // Whatever else lies beside the program is the person's.
  const backup = join(folder, 'program.old');
  for (const place of [workplace, backup]) mkdirSync(place);
  for (const copy of isThere ? [installed, newer] : [installed]) {
    mkdirSync(join(copy, 'bin'), { recursive: true });
    writeFileSync(join(copy, 'bin/kv-term'), `#!/bin/sh\necho "${basename(copy)} $*" > '${started}'\n`);
    chmodSync(join(copy, 'bin/kv-term'), 0o755);
  }
  if (hasLibrary) symlinkSync(resolve('node_modules'), join(newer, 'node_modules'));
  const program = spawn('sleep', ['60']);
  const script = resolve('scripts/replace_installation.mjs');
  const args = [script, String(program.pid), installed, newer, 'restart', workplace, '--data-dir=a b'];
  const replacement = spawn(process.execPath, args);
  await new Promise((wait) => setTimeout(wait, 300));
  expect(existsSync(started)).toBe(false);
  program.kill();
  const copy = isThere ? 'newer' : 'program';
  await until(() => expect(readFileSync(started, 'utf8')).toBe(`${copy} --data-dir=a b\n`));
  await until(() => expect(replacement.exitCode).toBe(0));
  const left = readdirSync(folder).filter((name) => !name.startsWith('next'));
  expect(left.sort()).toEqual(['program', 'program.old', 'started']);
});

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
