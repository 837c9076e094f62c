import { hostAndPort } from '../../../rules/typed_address';
import { type FtpAccess, FtpLogin } from '../../../types/saved_ftp';

/** The fields of a record with which a connection is made. */
export function accessOf(record: FtpAccess): FtpAccess {
  const { host, port, user, pass, anonymous, secure, timeout } = record;
  const { keepAlive, keepAliveInterval, ipProtocol, proxyType, proxyId } = record;
  return {
    ...{ host, port, user, pass, anonymous, secure, timeout },
    ...{ keepAlive, keepAliveInterval, ipProtocol, proxyType, proxyId },
  };
}

/** The name and access data that an open connection takes from its record. */
export function detailsOf({ name, ...record }: FtpAccess & { name: string }) {
  return { name, body: accessOf(record) };
}

export function addressOf({ anonymous, user, host, port }: FtpAccess): string {
  return `${anonymous === FtpLogin.anonymous ? 'anonymous' : user}@${hostAndPort(host, port)}`;
}
