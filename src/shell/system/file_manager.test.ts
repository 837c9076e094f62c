/*
 * Runs `showInFileManager` against a private session bus, first without a file manager and then
 * with a fake one that records the addresses it gets.
 */
import * as dbus from '@jellybrick/dbus-next';
import { afterEach, expect, test, vi } from 'vitest';
import { startSessionBus } from '../../../test/peers/session_bus';
import { showInFileManager } from './file_manager';

/**
 * The percent sign, the space and the Chinese letters must each be encoded in the address.
 */
const PATH = '/home/me/100% 中文.txt';

afterEach(() => vi.unstubAllEnvs());

test('the file manager of the desktop shows the item; without one its folder is opened', async () => {
  const session = await startSessionBus();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', session.address);
  const run = vi.fn(async () => '');
  await showInFileManager(PATH, 'linux', run);
  expect(run).toHaveBeenCalledWith('xdg-open', ['/home/me'], expect.anything());

  const manager = await session.connect();
  const shown: unknown[] = [];
  manager.addMethodHandler((message: dbus.Message) => {
    if (message.member !== 'ShowItems') return false;
    shown.push(...(message.body[0] as string[]));
    // Without this reply the caller would still be waiting for its call to succeed.
    manager.send(dbus.Message.newMethodReturn(message));
    return true;
  });
  await manager.requestName('org.freedesktop.FileManager1', 0);
  await showInFileManager(PATH, 'linux', run);
  expect(shown).toEqual(['file:///home/me/100%25%20%E4%B8%AD%E6%96%87.txt']);
  // The one call is that from before, so the folder wasn't opened a second time.
  expect(run).toHaveBeenCalledOnce();
  session.close();
});
