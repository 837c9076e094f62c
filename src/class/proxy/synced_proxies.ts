/*
 * Tells the sync code how to list proxies, recognise and merge doubles, and apply changes from
 * other devices. Incoming records are cut down to a proxy's own fields, then go through the same
 * functions as local edits, with `restore` set so that they aren't queued again.
 */
import { AiProviderEntity } from '../../entity/ai_provider';
import { FtpConnection } from '../../entity/ftp';
import { Panel } from '../../entity/panel';
import { SavedProxy } from '../../entity/proxy';
import { Terminal } from '../../entity/terminal';
import type { ProxyFields } from '../../types/saved_proxy';
import { oldestFirst, refer, type SyncedKind } from '../cloud/synced_kind';
import { addProxy, deleteProxy, isProxyUsed, updateProxy } from './saved_proxies';

export const syncedProxies: SyncedKind = {
  entity: SavedProxy,
  list: oldestFirst(SavedProxy),
  doubles: {
    // The name is left out, so two proxies that differ only in name have the same identity.
    identity: ({ host, port, protocol, user, pass }: ProxyFields) => [host, port, protocol, user, pass],
    replace: (id, by) => {
      refer(Terminal, Terminal.proxyId, id, { proxyId: by });
      refer(FtpConnection, FtpConnection.proxyId, id, { proxyId: by });
      refer(AiProviderEntity, AiProviderEntity.proxyId, id, { proxyId: by });
      refer(Panel, Panel.proxyId, id, { proxyId: by });
    },
  },
  // Gives the deleted proxy's fields only while a host here still connects through it; otherwise
  // undefined.
  findDeleted: (id, { proxy }: { proxy?: ProxyFields }) =>
    proxy && isProxyUsed(id) ? ownFields(proxy) : undefined,
  restore: {
    // Passing the id skips the check for a taken address, so a double can be stored here.
    insert: (id, fields: ProxyFields) => addProxy(ownFields(fields), id, true),
    update: (id, fields: ProxyFields) => updateProxy(id, ownFields(fields), true),
    delete: (id, { changed }: { changed?: string[] }) => deleteProxy(id, true, changed),
  },
};

/** Leaves out the other values of a queued record, such as its times, which the sender may not set. */
const ownFields = ({ name, host, port, protocol, user, pass }: ProxyFields): ProxyFields => ({
  name,
  host,
  port,
  protocol,
  user,
  pass,
});
