/*
 * Opens three sessions to one SSH server, the last through a SOCKS proxy, and checks that files
 * cut in the first can be pasted in the second but not in the third.
 */
import { expect, test } from 'vitest';
import { openHandles } from '../../../test/peers/handles';
import { startSocksProxy } from '../../../test/peers/proxies';
import { accessByKey, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { requireHandle } from '../../common/common';
import { SavedProxy } from '../../entity/proxy';
import type { HostAccess } from '../../types/saved_host';
import { insertRow } from '../database/rows';
import { knownHosts } from '../trust/known_hosts';
import { sftpClipboard } from './clipboard';
import { sftpSessions } from './sessions';

test('what was cut on a server is not pasted on the one that its host leads to through a proxy', async () => {
  const handles = openHandles();
  // A clipboard without a write method makes the program rely on its own copy, so no system
  // clipboard is needed.
  Object.assign(requireHandle('shell'), { clipboard: {} });
  const [server, proxy] = [await startSshServer(), await startSocksProxy()];
  insertRow(requireHandle('dataSource'), SavedProxy, {
    id: 'socks',
    host: proxy.host,
    port: proxy.port,
    protocol: 2,
  });
  knownHosts().add(server, server.hostKey);
  const open = async (way: Partial<HostAccess> = {}) => {
    const session = await sftpSessions().open({ ...accessByKey(server), ...way }, 'terminal:1');
    // A session may be handed out before its file access is ready, and write needs that to look up
    // the paths.
    await until(() => expect(session.files).toBeDefined());
    return session.id;
  };
  const [one, same, other] = [await open(), await open(), await open({ proxyType: 1, proxyId: 'socks' })];
  const { nonce } = await sftpClipboard().write(one, 'cut', [server.home]);
  const paste = (session: string) => sftpClipboard().pasteContext(session, '/tmp', nonce);
  expect(await paste(same)).toMatchObject({ targetDirectory: '/tmp' });
  // This code is reached only after the connection keys have been found equal, so it is the
  // differing place that stops the paste.
  await expect(paste(other)).rejects.toMatchObject({ code: 'SFTP_CLIPBOARD_SOURCE_CHANGED' });
  await sftpSessions().quit();
  await Promise.all([server.stop(), proxy.close()]);
  handles.close();
});
