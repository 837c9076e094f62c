import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { common } from '../../common/common';
import { APP_ENTITIES } from '../../entity';
import { Account as AccountTable } from '../../entity/account';
import { Account } from '../../services/account';
import { type AppDatabase, openDatabase } from '../database/open';

let database: AppDatabase;
beforeEach(() => {
  database = openDatabase(':memory:', APP_ENTITIES);
  common.dataSource = database;
});
afterEach(() => {
  database.$client.close();
});

const done = { ok: true, data: null };
const failed = (error: string) => ({ ok: false, error });
const state = (status: number, password: boolean) => ({ ok: true, data: { id: '1', status, password } });
const stored = () => database.select().from(AccountTable).get()?.password ?? '';

test('the lock is on only while there is a password, and nobody learns its hash', async () => {
  expect(await Account.login('')).toEqual(failed('密码不能为空'));
  expect(await Account.setStatus(1)).toEqual(failed('用户不存在'));
  expect(await Account.setPassword('a')).toEqual(failed('用户不存在'));

  expect(await Account.get()).toMatchObject(state(0, false));
  expect(await Account.setStatus(1)).toEqual(failed('请先设置密码!'));
  expect(await Account.login('secret')).toEqual(failed('密码错误'));

  expect(await Account.setPassword('密码 secret')).toMatchObject(state(0, true));
  expect(stored()).not.toContain('secret');
  expect(await Account.setStatus(1)).toEqual(done);
  expect(await Account.login('密码 secret')).toEqual(done);
  expect(await Account.login('密码 Secret')).toEqual(failed('密码错误'));
  expect(await Account.setStatus(2)).toEqual(failed('锁屏开关只支持 0 或 1'));
  expect(await Account.get()).toMatchObject(state(1, true));

  expect(await Account.setPassword('')).toMatchObject(state(0, false));
  expect(await Account.login('密码 secret')).toEqual(failed('密码错误'));
});

test('equal passwords have different hashes, and the bare digest of earlier releases still opens', async () => {
  await Account.get();
  await Account.setPassword('secret');
  const first = stored();
  await Account.setPassword('secret');
  expect(stored()).not.toBe(first);

  database
    .update(AccountTable)
    .set({ password: createHash('md5').update('secret').digest('hex') })
    .run();
  expect(await Account.login('secret')).toEqual(done);
  expect(await Account.login('other')).toEqual(failed('密码错误'));
});
