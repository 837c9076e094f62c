/** The saved hosts and FTP connections that transfers go to. Another protocol joins here and in `connections.ts`. */
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { FtpConnection } from '../../entity/ftp';
import { Terminal } from '../../entity/terminal';
import { HostSystem } from '../../types/saved_host';
import { findRow } from '../database/rows';
import { placeOfSite } from '../ftp/client';
import { FTP_KEY } from '../ftp/sessions';
import { placeOfHost } from '../ssh/prepare';

/** How the key of a saved host's connection begins; the host's id follows. */
export const SAVED_HOST = 'terminal:';

/** Tells the id of a saved FTP connection, as transfers store it, from that of a saved host. */
export const isSavedFtp = (hostId: string): boolean => hostId.startsWith(FTP_KEY);

/** The saved host or FTP connection that a connection's key names; undefined for a login that isn't saved. */
export function savedHostOf(connectionKey: string): string | undefined {
  if (isSavedFtp(connectionKey)) return connectionKey;
  return connectionKey.startsWith(SAVED_HOST) ? connectionKey.slice(SAVED_HOST.length) : undefined;
}

/** The label and the place of a saved host or FTP connection; undefined when it leads nowhere any more. */
export function findSaved(hostId: string): { label: string; place: string } | undefined {
  const database = requireHandle('dataSource');
  try {
    if (isSavedFtp(hostId)) {
      const site = findRow(database, FtpConnection, hostId.slice(FTP_KEY.length));
      return site && { label: site.name || site.host, place: placeOfSite(site) };
    }
    const host = findRow(database, Terminal, hostId);
    if (host?.osType !== HostSystem.linux) return undefined;
    return { label: host.name || host.host, place: placeOfHost(host) };
  } catch (error) {
    if (error instanceof Refusal) return undefined;
    throw error;
  }
}
