import { hostAndPort } from '../../../rules/typed_address';
import { type FtpAccess, FtpLogin } from '../../../types/saved_ftp';

/** What a connection is made from, without the rest of its record. */
export function accessOf(record: FtpAccess): FtpAccess {
  const { host, port, user, pass, anonymous, secure, timeout } = record;
  const { keepAlive, keepAliveInterval, ipProtocol, proxyType, proxyId } = record;
  return {
    ...{ host, port, user, pass, anonymous, secure, timeout },
    ...{ keepAlive, keepAliveInterval, ipProtocol, proxyType, proxyId },
  };
}

/** What an open connection takes from its record. */
export function detailsOf({ name, ...record }: FtpAccess & { name: string }) {
  return { name, body: accessOf(record) };
}

export function addressOf({ anonymous, user, host, port }: FtpAccess): string {
  return `${anonymous === FtpLogin.anonymous ? 'anonymous' : user}@${hostAndPort(host, port)}`;
}
