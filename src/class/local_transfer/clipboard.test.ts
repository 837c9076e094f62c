/*
 * Checks the clipboard against real files in a temporary folder, while its `enqueue` only records
 * the orders, so that nothing is transferred. Each test starts with a new clipboard and an empty
 * list of orders; it writes first and pastes with the token that the write gave. `page` is one
 * signal that is never aborted, and stands for the same page in all calls that share it.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LocalTransferTaskView } from '../../types/local_transfer';
import { LocalTransferClipboard, type PasteOrder } from './clipboard';

let folder = '';
let orders: PasteOrder[] = [];
let clipboard: LocalTransferClipboard;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-clipboard-'));
  writeFileSync(at('file'), '');
  orders = [];
  clipboard = new LocalTransferClipboard({
    platform: 'linux',
    async enqueue(order) {
      orders.push(order);
      // The id is the number of orders so far, so a repeated request that was enqueued again would
      // show by a higher number.
      return { taskId: String(orders.length) } as LocalTransferTaskView;
    },
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);
const page = new AbortController().signal;
const write = (operation: string, ...names: string[]) =>
  clipboard.write({ operation, paths: names.map(at) }, page);
const request = (token: string) => ({
  requestId: crypto.randomUUID(),
  token,
  targetPath: '/to',
  conflictPolicy: null,
});

test('what was copied is pasted as often as wanted, what was cut once, and a repeated request once', async () => {
  const copied = request((await write('copy', 'file')).token);
  await clipboard.paste(copied, page);
  await clipboard.paste({ ...copied, requestId: crypto.randomUUID() }, page);
  expect(orders).toHaveLength(2);
  // `paste` throws the conflict at once instead of rejecting; the async function turns that into a
  // rejection.
  await expect(async () => clipboard.paste({ ...copied, targetPath: '/other' }, page)).rejects.toThrow(
    'LOCAL_REQUEST_CONFLICT',
  );

  const cut = request((await write('move', 'file')).token);
  // Both calls begin before either has ended. Two copies were ordered before, so both must give
  // task 3.
  const twins = await Promise.all([clipboard.paste(cut, page), clipboard.paste(cut, page)]);
  expect(twins).toEqual([{ taskId: '3' }, { taskId: '3' }]);
  expect(await clipboard.read(page)).toBeNull();
  await expect(clipboard.paste(request(cut.token), page)).rejects.toThrow('LOCAL_TRANSFER_CLIPBOARD_EXPIRED');
});

test('the clipboard is its page’s alone, for half an hour, and keeps what a failed write would replace', async () => {
  symlinkSync('nowhere', at('link'));
  const entry = await write('copy', 'file', 'link');
  await expect(write('copy', 'missing')).rejects.toThrow('LOCAL_FILE_NOT_FOUND');
  expect(await clipboard.read(page)).toEqual(entry);
  expect(await clipboard.read(new AbortController().signal)).toBeNull();
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 31 * 60_000);
  expect(await clipboard.read(page)).toBeNull();
});

test('a page can paste more than 256 times', async () => {
  const { token } = await write('copy', 'file');
  // Each paste has settled before the next, so from the 257th on there is an ended one to forget.
  for (let count = 0; count < 300; count++) await clipboard.paste(request(token), page);
  expect(orders).toHaveLength(300);
});
