import { type BinaryLike, createHash, randomUUID, type ScryptOptions } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { requireHandle } from '../../common/common';
import { Account as AccountTable } from '../../entity/account';
import { Account } from '../../services/account';
import type { AppDatabase } from '../database/open';
import { addHost, getHost } from '../hosts/hosts';
import { decryptSecret, encryptSecret, sharedCipher } from '../secrets/cipher';
import { useKeys } from '../secrets/keys';
import { isUnlockedFor } from './documents';
import { adoptLostLock } from './lock_copy';
import { takeKeys } from './lock_screen';

// Hashing is made cheap here. Its cost is only needed against people who guess passwords, and would make the
// tests slow.
vi.mock('node:crypto', async (original) => {
  const crypto = await original<typeof import('node:crypto')>();
  type Derive = (...asked: [BinaryLike, BinaryLike, number, ScryptOptions, () => void]) => void;
  const scrypt: Derive = (password, salt, length, options, done) =>
    crypto.scrypt(password, salt, length, { ...options, N: 2 }, done);
  return { ...crypto, scrypt };
});

const logout = vi.hoisted(() => vi.fn());
vi.mock('../cloud/account', () => ({ cloudAccount: () => ({ logout }) }));

/**
 * The places outside of the database follow each new key in the background, and need the program's handles
 * until they have.
 */
const following: Promise<void>[] = [];
vi.mock('../secrets/places', async (original) => {
  const places = await original<typeof import('../secrets/places')>();
  return { ...places, renewOtherPlaces: () => following.push(places.renewOtherPlaces()) };
});

/** Lets a test hold up the encryption, which takes long with thousands of servers. */
const encrypting = vi.hoisted(() => ({ until: Promise.resolve() }));
vi.mock('../secrets/columns', async (original) => {
  const columns = await original<typeof import('../secrets/columns')>();
  const encryptAhead: typeof columns.encryptAhead = async (...asked) => {
    await encrypting.until;
    return columns.encryptAhead(...asked);
  };
  return { ...columns, encryptAhead };
});

const newDocument = () => ({ webContentsId: 1, rendererGenerationId: randomUUID() });

let data: Handles;
let database: AppDatabase;
let page: ReturnType<typeof newDocument>;
beforeEach(() => {
  data = openHandles();
  database = requireHandle('dataSource');
  page = newDocument();
});
afterEach(async () => {
  vi.useRealTimers();
  await Promise.all(following.splice(0));
  logout.mockClear();
  useKeys({ former: [] });
  data.close();
});

const done = { ok: true, data: null };
const failed = (error: string) => ({ ok: false, error });
const state = (status: number, password: boolean) => ({ ok: true, data: { id: '1', status, password } });
const stored = () => database.select().from(AccountTable).get()?.password ?? '';
const login = (password: string) => Account.login(page, password);

test('the lock is on only while there is a password, and nobody learns its hash', async () => {
  expect(await login('')).toEqual(failed('请输入密码'));
  expect(await Account.setStatus(page, 1)).toEqual(failed('用户不存在'));
  expect(await Account.setPassword(page, 'a')).toEqual(failed('用户不存在'));

  expect(await Account.get(page)).toMatchObject(state(0, false));
  expect(await Account.setStatus(page, 1)).toEqual(failed('请先设置安全密码'));
  expect(await login('secret')).toEqual(failed('安全密码不正确'));

  expect(await Account.setPassword(page, '密码 secret')).toMatchObject(state(0, true));
  expect(stored()).not.toContain('secret');
  expect(await login('密码 Secret')).toEqual(failed('安全密码不正确'));
  expect(await login('密码 secret')).toEqual(done);
  expect(await Account.setStatus(page, 1)).toEqual(done);
  await login('密码 secret');
  expect(await Account.setStatus(page, 2)).toEqual(failed('锁屏开关只支持 0 或 1'));
  expect(await Account.get(page)).toMatchObject(state(1, true));

  await login('密码 secret');
  expect(await Account.setPassword(page, '')).toMatchObject(state(0, false));
  expect(await login('密码 secret')).toEqual(failed('安全密码不正确'));
});

test('each change to the lock needs a login of its own, just made by the same document', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const refused = failed('请先输入安全密码');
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

test('a password that is set while the lock is being switched on is the one that opens it', async () => {
  await Account.get(page);
  await Account.setPassword(page, 'old');
  await login('old');
  let goOn = () => {};
  encrypting.until = new Promise((done) => {
    goOn = done;
  });
  const locking = Account.setStatus(page, 1);
  await login('old');
  const renewal = Account.setPassword(page, 'new');
  await Promise.race([renewal, wait(100)]);
  goOn();
  expect([await locking, await renewal]).toMatchObject([done, state(1, true)]);
  expect([await login('old'), await login('new')]).toEqual([failed('安全密码不正确'), done]);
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
  expect(await login('other')).toEqual(failed('安全密码不正确'));
});

const HOST = {
  ...{ name: 'web', host: 'web', port: 22, osType: 0, proxyType: 0 },
  ...{ auType: 0, user: 'root', pass: 'secret' },
};
const storedPass = () => database.$client.prepare('SELECT pass FROM terminals').pluck().get() as string;
const readPass = () => getHost('h').pass;

async function lock(password: string): Promise<void> {
  await Account.get(page);
  await Account.setPassword(page, password);
  await login(password);
  expect(await Account.setStatus(page, 1)).toEqual(done);
}

test('without the password nobody reads a locked secret, and with it everybody does as before', async () => {
  addHost({ ...HOST, remark: 'door 42' }, 'h');
  const storedRemark = () => database.$client.prepare('SELECT remark FROM terminals').pluck().get();
  expect(storedRemark()).toBe('door 42');
  const [open, beside] = [storedPass(), encryptSecret('a text elsewhere')];
  expect(sharedCipher.decrypt(open)).toBe('secret');
  await lock('first');
  const locked = storedPass();
  // Earlier releases leave a text that begins like this alone, and the password that they store never looks
  // like that.
  expect(locked).toMatch(/^[0-9a-f]{32}:[0-9a-f]+:[0-9a-f]{32}$/);
  expect(stored()).not.toMatch(/^scrypt|^[0-9a-f]{32}$/);
  expect(sharedCipher.decrypt(locked)).toBeNull();
  expect(storedRemark()).not.toContain('door');
  expect(getHost('h').remark).toBe('door 42');
  const later = encryptSecret('a later text');

  takeKeys();
  expect(readPass).toThrow('程序已锁定');
  expect(() => encryptSecret('x')).toThrow('程序已锁定');
  expect(await login('other')).toEqual(failed('安全密码不正确'));
  expect(await login('first')).toEqual(done);
  expect([readPass(), decryptSecret(beside), decryptSecret(later)]).toEqual([
    ...['secret', 'a text elsewhere', 'a later text'],
  ]);

  await Account.setPassword(page, 'second');
  expect(storedPass()).toBe(locked);
  takeKeys();
  expect(await login('first')).toEqual(failed('安全密码不正确'));
  await login('second');
  expect(await Account.setStatus(page, 0)).toEqual(done);
  expect(sharedCipher.decrypt(storedPass())).toBe('secret');
  expect(storedRemark()).toBe('door 42');
  // Texts outside of the database may still be encrypted with the key of the lock.
  takeKeys();
  expect(decryptSecret(later)).toBe('a later text');

  await login('second');
  await Account.setStatus(page, 1);
  expect(storedPass().slice(0, 8)).not.toBe(locked.slice(0, 8));
  takeKeys();
  await login('second');
  expect([readPass(), decryptSecret(later)]).toEqual(['secret', 'a later text']);
});

test('a reloaded window of an open program gives nothing to whoever claims to have forgotten the password', async () => {
  await lock('secret');
  const stranger = newDocument();
  expect(await Account.goOnWithoutPassword(stranger)).toMatchObject({ ok: false });
  expect(isUnlockedFor(stranger)).toBe(false);
  expect(await Account.get(page)).toMatchObject(state(1, true));
});

test('what was encrypted after a copy of the database was made comes back with the password from then', async () => {
  await Account.get(page);
  const before = database.select().from(AccountTable).get();
  await lock('secret');
  const later = encryptSecret('a later text');
  expect(adoptLostLock()).toBe(false);
  // A person who finds that one copy is too old may bring back another one.
  for (const _copy of ['first', 'second']) {
    database
      .update(AccountTable)
      .set({ ...before })
      .run();
    takeKeys();
    expect(decryptSecret(later)).toBeNull();
    expect([adoptLostLock(), adoptLostLock()]).toEqual([true, false]);
  }
  await Account.setPassword(page, 'secret');
  expect(decryptSecret(later)).toBe('a later text');
});

test('a copy of the database from before its password was forgotten misses nothing', async () => {
  await lock('secret');
  const before = database.select().from(AccountTable).get();
  takeKeys();
  page = newDocument();
  expect(await Account.goOnWithoutPassword(page)).toEqual(done);
  database
    .update(AccountTable)
    .set({ ...before })
    .run();
  takeKeys();
  await login('secret');
  expect(adoptLostLock()).toBe(false);
});

test('a lock that finds no room on the disk changes nothing', async () => {
  for (let index = 0; index < 50; index++)
    addHost({ ...HOST, host: `${index}`, privateKey: 'k'.repeat(5000) }, index ? `${index}` : 'h');
  await Account.get(page);
  await Account.setPassword(page, 'secret');
  const before = [storedPass(), stored()];
  const { $client } = database;
  $client.pragma(`max_page_count = ${$client.pragma('page_count', { simple: true })}`);
  await login('secret');
  expect(await Account.setStatus(page, 1)).toEqual(failed('磁盘空间不足，请腾出空间后重试'));
  expect([storedPass(), stored(), readPass()]).toEqual([...before, 'secret']);
});

test('the lock of an earlier release protects from the first right password on', async () => {
  addHost(HOST, 'h');
  await Account.get(page);
  await Account.setPassword(page, 'secret');
  database.update(AccountTable).set({ status: 1 }).run();
  takeKeys();
  expect(await login('secret')).toEqual(done);
  expect([readPass(), sharedCipher.decrypt(storedPass())]).toEqual(['secret', null]);
});

test.each([
  ['this release', (_: string) => {}],
  ['an earlier release', () => void database.update(AccountTable).set({ status: 1 }).run()],
  [
    'a much earlier release',
    (password: string) => {
      const digest = createHash('md5').update(password).digest('hex');
      database.update(AccountTable).set({ status: 1, password: digest }).run();
    },
  ],
])(
  'whoever has forgotten the password of %s goes on without secrets, until it comes back',
  async (release, lockIt) => {
    addHost(HOST, 'h');
    if (release === 'this release') await lock('secret');
    else {
      await Account.get(page);
      await Account.setPassword(page, 'secret');
      lockIt('secret');
    }
    takeKeys();
    expect(await Account.goOnWithoutPassword(page)).toEqual(done);
    expect([readPass(), sharedCipher.decrypt(storedPass())]).toEqual(['', null]);
    expect(logout).toHaveBeenCalled();
    expect(await Account.get(page)).toMatchObject(state(0, false));
    await Account.setPassword(page, 'other');
    await login('other');
    await Account.setPassword(page, 'secret');
    expect([readPass(), sharedCipher.decrypt(storedPass())]).toEqual(['secret', 'secret']);
  },
);
