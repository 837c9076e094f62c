/** What a connection must hold, saved or not. Each check throws what the person has to mend first. */
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { type FtpAccess, FtpAddresses, FtpLogin, FtpRoute, FtpSecurity } from '../../types/saved_ftp';

export function checkAccess(access: Partial<FtpAccess>): void {
  const { host, port, user, pass, anonymous, secure, keepAlive, keepAliveInterval } = access;
  if (!host) throw new Refusal(say('FTP_HOST_MISSING'));
  if (!port) throw new Refusal(say('FTP_PORT_MISSING'));
  if (anonymous !== FtpLogin.anonymous) {
    if (!user) throw new Refusal(say('FTP_USER_MISSING'));
    if (!pass) throw new Refusal(say('FTP_PASSWORD_MISSING'));
  }
  if (!isOneOf(FtpSecurity, secure)) throw new Refusal(say('FTP_SECURITY_INVALID'));
  if (keepAlive !== 0 && keepAlive !== 1) throw new Refusal(say('FTP_KEEP_ALIVE_INVALID'));
  if (!keepAliveInterval) throw new Refusal(say('FTP_INTERVAL_MISSING'));
  if (!isOneOf(FtpAddresses, access.ipProtocol)) throw new Refusal(say('FTP_ADDRESSES_INVALID'));
  if (!isOneOf(FtpRoute, access.proxyType)) throw new Refusal(say('CHOOSE_PROXY_KIND'));
  if (access.proxyType === FtpRoute.proxy && !access.proxyId) throw new Refusal(say('CHOOSE_PROXY'));
}

const isOneOf = (values: Record<string, number>, value: unknown) =>
  Object.values(values).some((one) => one === value);
