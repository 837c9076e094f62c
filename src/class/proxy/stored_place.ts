import { common } from '../../common/common';
import { SavedProxy } from '../../entity/proxy';
import { hostAndPort } from '../../rules/typed_address';
import { findRow } from '../database/rows';
import { readPlace, serverPlace } from '../place';

/** Of an FTP server behind a proxy. Earlier versions of the program stored the proxy's id, which has no port. */
const BY_PROXY_ID = /"ftp","[^":]+"\]$/;

/** A server's place that was stored, as it is told now. */
export function placeNow(stored: string): string {
  if (!common.dataSource || !BY_PROXY_ID.test(stored)) return stored;
  const { host, port, user, way } = readPlace(stored);
  const proxy = findRow(common.dataSource, SavedProxy, way);
  return proxy ? serverPlace('ftp', hostAndPort(proxy.host, proxy.port), host, port, user) : stored;
}
