/**
 * A `place` is a text that says which machine something is about: the server's address, the user who really logs in
 * there, and the proxy or jump host on the way. Work that waits (a transfer, cut files, a draft, an approval for the
 * agent) stores the place, and compares it before it goes on:
 *
 *     session.place                  the place of an open session, over SSH or FTP
 *     placeOfHost(host)              the place where a saved host leads now, from `ssh/prepare`
 *     placeOfSite(site)              the place where a saved FTP connection leads now, from `ftp/client`
 *     tellMoved(before, now)         tells the person how two places differ
 *
 * Since places are stored, their form must not change. They hold no secret.
 */

import { say } from '../common/say';
import { hostAndPort } from '../rules/typed_address';

export const THIS_MACHINE = 'local';

interface Place {
  protocol: 'ssh' | 'ftp';
  host: string;
  port: number;
  /** Empty if the server needs no user name. */
  user: string;
  /** The address of the proxy or jump host; empty if there is none. */
  way: string;
}

export const serverPlace = (protocol: 'ssh' | 'ftp', way: string, host: string, port: number, user: string) =>
  JSON.stringify([host, port, user, protocol, way]);

/** Reads the place of a server. */
export function readPlace(place: string): Place {
  const [host, port, user, protocol, way] = JSON.parse(place);
  return { protocol, host, port, user, way };
}

/** The host of a place; null for this machine. */
export const hostOf = (place: string): string | null =>
  place === THIS_MACHINE ? null : readPlace(place).host;

/** Tells who is logged in where, as in "deploy@10.0.0.5:22". */
export function tellLogin(place: string): string {
  const { user, host, port } = readPlace(place);
  const address = hostAndPort(host, port);
  return user ? `${user}@${address}` : address;
}

/** Tells the person how a server's place differs from the one before. */
export function tellMoved(before: string, now: string): string {
  const [old, fresh] = [readPlace(before), readPlace(now)];
  const address = ({ host, port }: Place) => hostAndPort(host, port);
  const changes = [
    [say('PLACE_ADDRESS'), address(old), address(fresh)],
    [say('PLACE_USER'), old.user, fresh.user],
    [say('PLACE_WAY'), old.way, fresh.way],
  ] as const;
  return changes
    .filter(([, was, is]) => was !== is)
    .map(([name, was, is]) => `${name} ${was || say('PLACE_NONE')} → ${is || say('PLACE_NONE')}`)
    .join('; ');
}
