import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { until } from '../../../test/peers/until';
import { requireHandle } from '../../common/common';
import { addCredential, deleteCredential, updateCredential } from '../hosts/credentials';
import { addGroup, deleteGroup } from '../hosts/groups';
import { addHost, deleteHost } from '../hosts/hosts';
import { addEach } from '../storage/record_file';
import { watchRecords } from './record_changes';

let data: Handles;
const onChange = vi.fn();
beforeEach(() => {
  onChange.mockClear();
  data = openHandles();
  watchRecords(requireHandle('dataSource').$client, onChange);
});
afterEach(() => data.close());

const login = { name: 'shared', auType: 0, user: 'root', pass: 'secret', privateKey: '', passphrase: '' };
const host = { name: 'a', host: 'a', port: 22, osType: 0, auType: 2, credentialId: 'shared', proxyType: 0 };

test('the page hears once that its hosts have changed, also when only something they use was', async () => {
  /** Makes a change, and gives how often the listener was called. */
  const after = async (change: () => unknown) => {
    onChange.mockClear();
    change();
    expect(onChange).not.toHaveBeenCalled();
    for (let turn = 0; turn < 3; turn++) await setImmediate();
    return onChange.mock.calls.filter(([lists]) => lists.includes('hosts')).length;
  };
  expect(await after(() => addCredential(login, 'shared'))).toBe(0);
  expect(
    await after(() => {
      addGroup('', 'group', 'group');
      for (const address of ['a', 'b', 'c']) addHost({ ...host, host: address, groupId: 'group' }, address);
    }),
  ).toBe(1);
  expect(await after(() => updateCredential('shared', { ...login, pass: 'new' }))).toBe(0);
  expect(await after(() => deleteCredential('shared'))).toBe(1);
  expect(await after(() => deleteHost('a', true))).toBe(1);
  expect(await after(() => deleteGroup('group'))).toBe(1);
});

test('an import of many hosts is told when it is through, so that nobody reads them all after each step', async () => {
  const addresses = Array.from({ length: 200 }, (_, index) => `h${index}`);
  await addEach(addresses, (address) => void addHost({ ...host, host: address }));
  expect(onChange).not.toHaveBeenCalled();
  await until(() => expect(onChange).toHaveBeenCalledOnce());
});
