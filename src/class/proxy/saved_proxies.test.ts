/*
 * Runs the saved-proxy services on handles opened anew for each test, and compares their results
 * with what the tables and the queue then hold. Refusals come back as the `error` of a result, so
 * undefined stands for success. One test follows the address rule through adding, updating and
 * importing; the other deletes a proxy and looks at the rows that named it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { requireHandle } from '../../common/common';
import { AiProviderEntity } from '../../entity/ai_provider';
import { Proxy as Proxies } from '../../services/proxy';
import { Terminal } from '../../services/terminal';
import { insertRow } from '../database/rows';

let data: Handles;
beforeEach(() => {
  data = openHandles();
});
afterEach(() => data.close());

const error = async (result: Promise<{ ok: boolean; error?: string }>) => (await result).error;

test('one address is entered once, yet may come from elsewhere', async () => {
  await Proxies.add('one', 'proxy', 1080, 2, 'user', 'secret', 'one');
  await Proxies.add('two', 'proxy', 1081, 2, '', '', 'two');
  const taken = '已有地址和端口都相同的代理';
  const cases: [name: string, host: string, port: number, forNew?: string, forTwo?: string][] = [
    ['', '', 0, '请输入代理名称', '请输入代理名称'],
    ['x', '', 0, '请输入代理地址', '请输入代理地址'],
    ['x', 'proxy', 0, '请输入代理端口', '请输入代理端口'],
    ['x', 'proxy', 1080, taken, taken],
    ['x', 'proxy', 1081, taken, undefined],
  ];
  // Every add here is refused, so the table stays at two rows. In the last case port 1081 belongs
  // to 'two' itself: a new proxy may not take it, but the update passes, since the address hasn't
  // moved.
  for (const [name, host, port, forNew, forTwo] of cases) {
    expect(await error(Proxies.add(name, host, port, 2, '', ''))).toBe(forNew);
    expect(await error(Proxies.update('two', name, host, port, 2, '', ''))).toBe(forTwo);
  }
  expect(await error(Proxies.update('none', 'x', 'proxy', 1, 2, '', ''))).toBe('此代理已不存在');
  // The given id skips the address check, so port 1080 is accepted although 'one' has it. The row
  // 'two' is replaced, which leaves two proxies, not three.
  await Proxies.add('imported', 'proxy', 1080, 0, '', 'new', 'two');
  expect(await Proxies.list()).toMatchObject({
    data: [
      { name: 'one', pass: 'secret' },
      { name: 'imported', port: 1080, pass: 'new' },
    ],
  });
  expect(data.queued().at(-1)).toMatchObject({ table: 'proxy', action: 'insert', value: { pass: 'new' } });
  const stored = requireHandle('dataSource').$client.prepare('SELECT pass FROM proxies').pluck().all();
  expect(stored.join()).not.toMatch(/secret|new/);
});

test('hosts that used a deleted proxy connect directly, AI providers not at all', async () => {
  await Proxies.add('one', 'proxy', 1080, 2, '', '', 'one');
  const host = { name: 'a', host: 'a', port: 22, osType: 0, auType: 0, user: 'u' };
  await Terminal.add({ ...host, proxyType: 1, proxyId: 'one' }, 'user');
  await Terminal.add({ ...host, host: 'b', proxyType: 1, proxyId: 'one' }, 'former');
  // A host counts as a user of the proxy only by its type and id together, so type 2 takes this
  // one out before the deletion.
  await Terminal.update('former', { ...host, host: 'b', proxyType: 2, jumpId: 'user' });
  insertRow(requireHandle('dataSource'), AiProviderEntity, { id: 'ai', proxyType: 1, proxyId: 'one' });
  expect(await error(Proxies.delete('one'))).toBeUndefined();
  expect(await Terminal.get('user')).toMatchObject({ data: { proxyType: 0, proxyId: '' } });
  expect(await Terminal.get('former')).toMatchObject({ data: { proxyType: 2, jumpId: 'user' } });
  expect(requireHandle('dataSource').select().from(AiProviderEntity).all()).toMatchObject([
    { proxyType: 1, proxyId: 'one' },
  ]);
});
