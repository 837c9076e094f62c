import { common } from '../../common/common';
import { SavedProxy } from '../../entity/proxy';
import { hostAndPort } from '../../rules/typed_address';
import { findRow } from '../database/rows';
import { readPlace, serverPlace } from '../place';

/**
 * Matches the place of an FTP server behind a proxy as earlier versions stored it: with the proxy's id, which
 * has no port, instead of its address.
 */
const BY_PROXY_ID = /"ftp","[^":]+"\]$/;

/** Gives a stored place of a server in today's form. */
export function placeNow(stored: string): string {
  if (!common.dataSource || !BY_PROXY_ID.test(stored)) return stored;
  const { host, port, user, way } = readPlace(stored);
  const proxy = findRow(common.dataSource, SavedProxy, way);
  return proxy ? serverPlace('ftp', hostAndPort(proxy.host, proxy.port), host, port, user) : stored;
}
