import { SavedProxy } from '../../entity/proxy';
import type { ProxyFields } from '../../types/saved_proxy';
import { oldestFirst, type SyncedKind } from '../cloud/synced_kind';
import { addProxy, deleteProxy, updateProxy } from './saved_proxies';

export const syncedProxies: SyncedKind = {
  entity: SavedProxy,
  list: oldestFirst(SavedProxy),
  restore: {
    insert: (id, fields: ProxyFields) => addProxy(ownFields(fields), id, true),
    update: (id, fields: ProxyFields) => updateProxy(id, ownFields(fields), true),
    delete: (id) => deleteProxy(id, true),
  },
};

/** A queued record carries its times too, which are not the sender's to set. */
const ownFields = ({ name, host, port, protocol, user, pass }: ProxyFields): ProxyFields => ({
  name,
  host,
  port,
  protocol,
  user,
  pass,
});
