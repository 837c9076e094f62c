/*
 * Checks that an FTP place stored with a proxy's id is rewritten to the proxy's address, and that
 * other places come back unchanged.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { serverPlace } from '../place';
import { addProxy } from './saved_proxies';
import { placeNow } from './stored_place';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
  addProxy({ name: 'p', host: 'proxy', port: 1080, protocol: 2, user: '', pass: '' }, 'tunnel');
});
afterAll(() => handles.close());

test('what was stored of an FTP server by the id of its proxy is found by the address of that', () => {
  const ftp = (way: string) => serverPlace('ftp', way, 'server', 21, 'me');
  expect(placeNow(ftp('tunnel'))).toBe(ftp('proxy:1080'));
  // 'gone' fits the pattern but has no row; the empty way, the colon in 'proxy:1080' and the kind
  // 'ssh' don't fit it.
  const others = [ftp(''), ftp('gone'), ftp('proxy:1080'), serverPlace('ssh', 'tunnel', 'server', 22, 'me')];
  expect(others.map(placeNow)).toEqual(others);
});
