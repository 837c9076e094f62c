/*
 * Tests previews from the first look at a file to the requests for its picture. Each test gets its
 * own folder, page and previews object, and works on real files through small helpers: one looks
 * at a file, one makes a picture, one sends a request. The later tests use up the limits on open
 * pictures, running answers and running looks, and check when places come free again.
 */
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canMount, hungFolder } from '../../../../test/peers/bad_disks';
import { PageDocument } from '../../../../test/peers/page_document';
import { until } from '../../../../test/peers/until';
import { localFileErrorCode } from '../../../local/path';
import { LocalFilePreviews } from './previews';

const MIB = 1024 * 1024;
let root = '';
let page: PageDocument;
let previews: LocalFilePreviews;
beforeEach(() => {
  // The temporary folder may itself be reached through a link. With its real path, the paths in a
  // test hold no links but those the test makes.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'kv-previews-')));
  page = new PageDocument(root);
  previews = new LocalFilePreviews();
});
afterEach(async () => {
  // Comes first, so that a test that fails while time is faked doesn't leave the shutdown and the
  // next test with timers that stand still.
  vi.useRealTimers();
  await previews.shutdown();
  page.close();
  rmSync(root, { recursive: true });
});

const at = (name: string) => join(root, name);
const look = (name: string, requestId: string = randomUUID()) =>
  previews.preview(page.owner, { path: at(name), requestId });
const refused = (code: string) => ({ code: `LOCAL_${code}` });

/**
 * Makes just the first 24 bytes of a PNG: 8 of signature, 4 of chunk length, 4 of chunk name, then
 * width at 16 and height at 20. Latin-1 keeps each character one byte; in UTF-8 the first would
 * take two and move both offsets.
 */
function png(width: number, height: number): Buffer {
  const head = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\0\0\0\0\0', 'latin1');
  head.writeUInt32BE(width, 16);
  head.writeUInt32BE(height, 20);
  return head;
}
async function lookAtPicture(name = 'a.png') {
  writeFileSync(at(name), png(2, 3));
  const preview = await look(name);
  if (preview.kind !== 'image') throw new Error(preview.kind);
  return preview;
}

// The long text has 349,525 characters of three bytes, 1,048,575 in all, so it is just within the
// limit. It is also longer than the 262,144 bytes read first, which end inside a character: 87,381
// whole ones and one byte more. The large picture fails by its pixels, 11,000 × 4000 = 44 million,
// though its file is tiny.
test.each<[name: string, content: string | Buffer, size: number | null, shown: object]>([
  [
    'a.svg',
    '<svg onload="alert(1)"/>',
    null,
    { kind: 'text', text: '<svg onload="alert(1)"/>', encoding: 'utf-8' },
  ],
  [
    'a.txt',
    Buffer.from('\ufeff中文😀', 'utf16le'),
    null,
    { kind: 'text', text: '中文😀', encoding: 'utf-16le' },
  ],
  ['long.txt', '中'.repeat(MIB / 3), null, { kind: 'text', text: '中'.repeat(MIB / 3) }],
  ['a.bin', Buffer.from([0, 1, 2]), null, { kind: 'unsupported', reason: 'encoding', limit: null }],
  ['a.mp4', 'film', null, { kind: 'unsupported', reason: 'type', limit: null }],
  ['a.gif', 'no picture', null, { kind: 'invalid', reason: 'format', limit: null }],
  ['a.log', 'a'.repeat(MIB + 1), null, { kind: 'too-large', reason: 'bytes', limit: MIB }],
  ['a.png', png(11_000, 4000), null, { kind: 'too-large', reason: 'pixels', limit: 20_000_000 }],
  ['large.png', png(2, 3), 20 * MIB + 1, { kind: 'too-large', reason: 'bytes', limit: 20 * MIB }],
  ['b.png', png(2, 3), null, { kind: 'image', mimeType: 'image/png', width: 2, height: 3 }],
])('%s', async (name, content, size, shown) => {
  writeFileSync(at(name), content);
  // Lengthens the file with zeros, so a picture can pass the byte limit without its content being
  // written out.
  if (size) truncateSync(at(name), size);
  expect(await look(name)).toMatchObject({ name, path: at(name), ...shown });
});

// The folder is reached through a link to the test's own folder, so the refusal concerns what the
// link leads to.
test.each<[what: string, code: string, prepare: () => void]>([
  ['nothing', 'FILE_NOT_FOUND', () => {}],
  ['a folder', 'FILE_UNSUPPORTED', () => symlinkSync('.', at('a'))],
  ['a link to itself', 'SYMLINK_LOOP', () => symlinkSync('a', at('a'))],
])('%s is refused', async (_, code, prepare) => {
  prepare();
  expect(localFileErrorCode(await look('a').catch((error) => error))).toBe(`LOCAL_${code}`);
});

const ORIGIN = 'http://localhost:3008';
/**
 * Sends no Origin header unless a test adds one.
 */
const ask = (url: string, headers = {}, method = 'GET') =>
  previews.respond(new Request(url, { method, headers }), ORIGIN);

test('a picture is for the page that asked, and only as a picture', async () => {
  const { resourceUrl, resourceId } = await lookAtPicture();
  const { webContentsId } = page.owner;
  expect(previews.authorize(resourceUrl, webContentsId, 'image')).toBe(true);
  for (const type of ['mainframe', 'document', 'script', 'stylesheet', 'websocket'])
    expect(previews.authorize(resourceUrl, webContentsId, type)).toBe(false);
  expect(previews.authorize(resourceUrl, webContentsId + 1, 'image')).toBe(false);
  expect(previews.authorize(`${resourceUrl}?path=/etc/passwd`, webContentsId, 'image')).toBe(false);

  // The webContentsId stays the one read before the reload, so the last check shows that the
  // address ends with the document, not with the window.
  page.reload();
  expect(() => previews.release(page.owner, resourceId)).toThrow('LOCAL_CALLER_FORBIDDEN');
  expect(previews.authorize(resourceUrl, webContentsId, 'image')).toBe(false);
});

// The picture has 24 bytes, numbered 0 to 23. "20-99" is cut to 20-23, and "-4" starts at 24 - 4 =
// 20. "-0" would start at 24, past the last byte, so it is refused. The last column holds the
// arguments of subarray, whose end is left out: 2-7 becomes [2, 8].
test.each<[asked: string, status: number, range: string | null, bytes: [number, number] | null]>([
  ['', 200, null, [0, 24]],
  ['bytes=2-7', 206, 'bytes 2-7/24', [2, 8]],
  ['bytes=20-99', 206, 'bytes 20-23/24', [20, 24]],
  ['bytes=-4', 206, 'bytes 20-23/24', [20, 24]],
  ...['bytes=99-', 'bytes=2-1', 'bytes=-0', 'bytes=-', 'bytes=1-2,4-5', 'bytes=999999999999999999999-'].map(
    (asked): [string, number, string, null] => [asked, 416, 'bytes */24', null],
  ),
])('the range "%s" of a picture', async (asked, status, range, bytes) => {
  const { resourceUrl } = await lookAtPicture();
  const answer = await ask(resourceUrl, asked ? { Range: asked } : {});
  expect([answer.status, answer.headers.get('Content-Range')]).toEqual([status, range]);
  const body = Buffer.from(await answer.arrayBuffer());
  expect(body).toEqual(bytes ? png(2, 3).subarray(...bytes) : Buffer.alloc(0));
});

test('other requests for a picture get what they may', async () => {
  const { resourceUrl, resourceId } = await lookAtPicture();
  const head = await ask(resourceUrl, {}, 'HEAD');
  expect(Object.fromEntries(head.headers)).toMatchObject({
    'content-length': '24',
    'content-type': 'image/png',
    'cache-control': 'no-store',
    'content-security-policy': "default-src 'none'; script-src 'none'; sandbox",
  });
  expect((await ask(resourceUrl, {}, 'POST')).status).toBe(405);
  expect((await ask(resourceUrl, { Origin: 'http://evil' })).status).toBe(403);
  const wish = { 'Access-Control-Request-Method': 'GET', 'Access-Control-Request-Headers': 'Range' };
  expect((await ask(resourceUrl, wish, 'OPTIONS')).status).toBe(204);
  const greedy = { ...wish, 'Access-Control-Request-Headers': 'range, x-other' };
  expect((await ask(resourceUrl, greedy, 'OPTIONS')).status).toBe(403);

  // Giving a picture back twice must not throw.
  for (let count = 0; count < 2; count++) previews.release(page.owner, resourceId);
  expect((await ask(resourceUrl)).status).toBe(404);
});

test('a picture whose file has changed is served no more', async () => {
  const { resourceUrl } = await lookAtPicture();
  appendFileSync(at('a.png'), 'more');
  expect((await ask(resourceUrl)).status).toBe(409);
  // The first request that notices the change also drops the picture, so the second no longer
  // finds it.
  expect((await ask(resourceUrl)).status).toBe(404);
});

test('a page that leaves its pictures open gets no more of them, and loses them in time', async () => {
  // Only these two are faked; file reads and promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { resourceUrl } = await lookAtPicture('1.png');
  for (const name of ['2.png', '3.png', '4.png']) await lookAtPicture(name);
  await expect(lookAtPicture('5.png')).rejects.toMatchObject(refused('RESOURCE_LIMIT'));
  const bodies = [await ask(resourceUrl), await ask(resourceUrl)];
  expect((await ask(resourceUrl)).status).toBe(429);
  for (const { body } of bodies) await body?.cancel();
  // Tries again because a place may come back a little after the cancel has settled.
  await until(async () => expect((await ask(resourceUrl)).status).toBe(200));
  vi.advanceTimersByTime(15 * 60 * 1000);
  vi.useRealTimers();
  expect((await ask(resourceUrl)).status).toBe(404);
  await until(() => lookAtPicture('5.png'));
});

test.runIf(canMount())(
  'a look into a drive that hangs can be called off, and counts until it has ended',
  async () => {
    const hung = await hungFolder();
    symlinkSync(hung.path, at('hung'));
    const ids = Array.from({ length: 4 }, () => randomUUID());
    // The catch is attached at once, since two of these looks are never awaited and their
    // rejections would otherwise go unhandled.
    const looks = ids.map((id) => look('hung/a', id).catch((error) => error.code));
    previews.cancel(page.owner, ids[0]);
    expect(await looks[0]).toBe('LOCAL_OPERATION_CANCELED');
    // The canceled look has answered, but its read still hangs and keeps its place, so all four
    // are taken. The missing file "b" is refused for the limit before anyone looks for it.
    await expect(look('b')).rejects.toMatchObject(refused('RESOURCE_LIMIT'));
    // The id of the canceled look is still in use too, and this is noticed before the limit.
    await expect(look('b', ids[0])).rejects.toMatchObject(refused('REQUEST_INVALID'));
    expect(await looks[1]).toBe('LOCAL_OPERATION_TIMEOUT');
    hung.end();
    await until(() => lookAtPicture());
  },
);
