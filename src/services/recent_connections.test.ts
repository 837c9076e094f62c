import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../test/peers/handles';
import { recordRecentConnection } from '../class/hosts/recent_connections';
import { common, requireHandle } from '../common/common';
import { RecentConnections } from './recent_connections';

let data: Handles;
beforeEach(() => {
  data = openHandles();
});
afterEach(() => data.close());

const ids = async (scope: 'terminal' | 'ftp') => {
  const listed = await RecentConnections.list(scope);
  return listed.ok ? listed.data.ids : listed.error;
};
const record = (id: string, time: number, scope: 'terminal' | 'ftp' = 'terminal') =>
  recordRecentConnection(requireHandle('deviceStore'), scope, id, time);

test('the newest nine of each scope stay, in the order they were used', async () => {
  for (let time = 0; time < 10; time++) {
    record(`t${time}`, time);
    record(`f${time}`, time, 'ftp');
  }
  expect(await ids('terminal')).toEqual(['t9', 't8', 't7', 't6', 't5', 't4', 't3', 't2', 't1']);
  expect(await ids('ftp')).toHaveLength(9);
  // The time doesn't decide the order, and a call that changes nothing writes nothing.
  expect([record('t1', 9), record('t1', 9), record('t9', Number.NaN)]).toEqual([true, false, false]);
  expect(await ids('terminal')).toEqual(['t1', 't9', 't8', 't7', 't6', 't5', 't4', 't3', 't2']);
  expect(await RecentConnections.remove('terminal', 't1')).toEqual({ ok: true, data: { changed: true } });
  expect(await RecentConnections.remove('terminal', 't1')).toEqual({ ok: true, data: { changed: false } });
  expect(await ids('ftp')).toHaveLength(9);
});

test('an earlier list fills the room behind what is there', async () => {
  await RecentConnections.record('terminal', 'a');
  await RecentConnections.record('terminal', 'b');
  const migrate = () => RecentConnections.migrate('terminal', ['c', 'a', 'c', 'd']);
  expect(await migrate()).toEqual({ ok: true, data: { ids: ['b', 'a', 'c', 'd'], changed: true } });
  expect(await migrate()).toEqual({ ok: true, data: { ids: ['b', 'a', 'c', 'd'], changed: false } });
  const many = Array.from({ length: 12 }, (_, index) => `m${index}`);
  expect(await RecentConnections.migrate('terminal', many)).toMatchObject({
    data: { ids: ['b', 'a', 'c', 'd', 'm0', 'm1', 'm2', 'm3', 'm4'] },
  });
});

test('damaged records fall out, and wrong calls change nothing', async () => {
  const good = { scope: 'terminal', targetId: 'a', connectedAt: 10 };
  const damaged = [
    { ...good, connectedAt: 9 },
    { ...good, scope: 'sftp' },
    { ...good, scope: 'ftp', targetId: 1 },
    null,
  ];
  requireHandle('deviceStore').set('recentConnections', [good, ...damaged]);
  expect([await ids('terminal'), await ids('ftp')]).toEqual([['a'], []]);

  const call = RecentConnections as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>;
  const cases: [method: string, args: unknown[], error: string][] = [
    ['list', ['sftp'], '最近连接类型错误'],
    ['record', ['sftp', ''], '最近连接类型错误'],
    ['record', ['terminal', 'x'.repeat(257)], '最近连接 ID 错误'],
    ['remove', ['terminal', '  '], '最近连接 ID 错误'],
    ['migrate', ['terminal', 'b'], '最近连接迁移数据错误'],
    ['migrate', ['terminal', ['b', 1]], '最近连接迁移数据错误'],
  ];
  for (const [method, args, error] of cases)
    expect(await call[method]?.(...args)).toEqual({ ok: false, error });
  expect(await ids('terminal')).toEqual(['a']);
  common.deviceStore = null;
  expect(await RecentConnections.record('terminal', 'b')).toMatchObject({ ok: false });
});
