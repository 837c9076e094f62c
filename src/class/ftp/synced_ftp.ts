/*
 * Describes FTP connections and their groups as two SyncedKind values, both built on the same
 * ftpTree.
 */
import { FtpConnection, FtpGroup } from '../../entity/ftp';
import type { FtpFields } from '../../types/saved_ftp';
import { namedId, oldestFirst, type SyncedKind } from '../cloud/synced_kind';
import { restoreMove, syncedGroups } from '../ordered_tree/synced_tree';
import { ftpTree } from './connection_tree';
import { addFtpConnection, deleteFtpConnection, deleteFtpGroup, updateFtpConnection } from './connections';

export const syncedFtpConnections: SyncedKind = {
  entity: FtpConnection,
  list: oldestFirst(FtpConnection),
  places: ftpTree.places,
  doubles: {
    // A connection that differs only in a field outside this list has the same identity.
    identity: ({ host, port, user, pass, anonymous, secure, proxyType, proxyId }: FtpFields) => [
      ...[host, port, user, pass, anonymous, secure, proxyType, namedId(proxyId)],
    ],
  },
  restore: {
    insert: (id, fields: FtpFields) => void addFtpConnection(fields, id, true),
    update: (id, fields: FtpFields) => updateFtpConnection(id, fields, true),
    delete: (id) => deleteFtpConnection(id, true),
    move: restoreMove(ftpTree),
  },
};

const groups = syncedGroups(FtpGroup, ftpTree);

/**
 * The later restore replaces the one that came with groups, so groups.restore is spread into it
 * again; without that, only delete would be left.
 */
export const syncedFtpGroups: SyncedKind = {
  ...groups,
  restore: { ...groups.restore, delete: (id) => deleteFtpGroup(id, true) },
};
