import { type BinaryLike, createHash, randomUUID, type ScryptOptions } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { common } from '../../common/common';
import { APP_ENTITIES } from '../../entity';
import { Account as AccountTable } from '../../entity/account';
import { Account } from '../../services/account';
import { type AppDatabase, openDatabase } from '../database/open';
import { isUnlockedFor } from './documents';

// The cost of a hash is for whoever guesses; here it would only make the tests slow.
vi.mock('node:crypto', async (original) => {
  const crypto = await original<typeof import('node:crypto')>();
  type Derive = (...asked: [BinaryLike, BinaryLike, number, ScryptOptions, () => void]) => void;
  const scrypt: Derive = (password, salt, length, options, done) =>
    crypto.scrypt(password, salt, length, { ...options, N: 2 }, done);
  return { ...crypto, scrypt };
});

const newDocument = () => ({ webContentsId: 1, rendererGenerationId: randomUUID() });

let database: AppDatabase;
let page: ReturnType<typeof newDocument>;
beforeEach(() => {
  database = openDatabase(':memory:', APP_ENTITIES);
  common.dataSource = database;
  page = newDocument();
});
afterEach(() => {
  vi.useRealTimers();
  database.$client.close();
});

const done = { ok: true, data: null };
const failed = (error: string) => ({ ok: false, error });
const state = (status: number, password: boolean) => ({ ok: true, data: { id: '1', status, password } });
const stored = () => database.select().from(AccountTable).get()?.password ?? '';
const login = (password: string) => Account.login(page, password);

test('the lock is on only while there is a password, and nobody learns its hash', async () => {
  expect(await login('')).toEqual(failed('密码不能为空'));
  expect(await Account.setStatus(page, 1)).toEqual(failed('用户不存在'));
  expect(await Account.setPassword(page, 'a')).toEqual(failed('用户不存在'));

  expect(await Account.get(page)).toMatchObject(state(0, false));
  expect(await Account.setStatus(page, 1)).toEqual(failed('请先设置密码!'));
  expect(await login('secret')).toEqual(failed('密码错误'));

  expect(await Account.setPassword(page, '密码 secret')).toMatchObject(state(0, true));
  expect(stored()).not.toContain('secret');
  expect(await login('密码 Secret')).toEqual(failed('密码错误'));
  expect(await login('密码 secret')).toEqual(done);
  expect(await Account.setStatus(page, 1)).toEqual(done);
  await login('密码 secret');
  expect(await Account.setStatus(page, 2)).toEqual(failed('锁屏开关只支持 0 或 1'));
  expect(await Account.get(page)).toMatchObject(state(1, true));

  await login('密码 secret');
  expect(await Account.setPassword(page, '')).toMatchObject(state(0, false));
  expect(await login('密码 secret')).toEqual(failed('密码错误'));
});

test('each change to the lock needs a login of its own, just made by the same document', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const refused = failed('请先验证安全密码');
  await Account.get(page);
  await Account.setPassword(page, 'secret');
  expect(await Account.setStatus(page, 1)).toEqual(refused);
  expect(await Account.setPassword(page, 'mine')).toEqual(refused);
  await login('secret');
  expect(await Account.setStatus(page, 1)).toEqual(done);
  expect(await Account.setStatus(page, 0)).toEqual(refused);
  await login('secret');
  expect(await Account.setPassword(newDocument(), '')).toEqual(refused);
  await login('secret');
  vi.advanceTimersByTime(60_000);
  expect(await Account.setPassword(page, '')).toEqual(refused);
  expect(await Account.get(page)).toMatchObject(state(1, true));
});

test('while the lock is on, only a document that has logged in may use the program', async () => {
  expect(isUnlockedFor(page)).toBe(true);
  await Account.get(page);
  await Account.setPassword(page, 'secret');
  await login('secret');
  await Account.setStatus(page, 1);
  expect(isUnlockedFor(page)).toBe(true);
  expect(isUnlockedFor(null)).toBe(false);
  page = newDocument();
  await login('wrong');
  expect(isUnlockedFor(page)).toBe(false);
  await login('secret');
  expect(isUnlockedFor(page)).toBe(true);
});

test('equal passwords have different hashes, and the bare digest of earlier releases still opens', async () => {
  await Account.get(page);
  await Account.setPassword(page, 'secret');
  const first = stored();
  await login('secret');
  await Account.setPassword(page, 'secret');
  expect(stored()).not.toBe(first);

  database
    .update(AccountTable)
    .set({ password: createHash('md5').update('secret').digest('hex') })
    .run();
  expect(await login('secret')).toEqual(done);
  expect(await login('other')).toEqual(failed('密码错误'));
});
