/** What a connection must hold, saved or not. Each check throws what the person has to mend first. */
import { Refusal } from '../../common/errors';
import { type FtpAccess, FtpAddresses, FtpLogin, FtpRoute, FtpSecurity } from '../../types/saved_ftp';

export function checkAccess(access: Partial<FtpAccess>): void {
  const { host, port, user, pass, anonymous, secure, keepAlive, keepAliveInterval } = access;
  if (!host) throw new Refusal('请填写主机地址');
  if (!port) throw new Refusal('请填写端口');
  if (anonymous !== FtpLogin.anonymous) {
    if (!user) throw new Refusal('请填写用户名');
    if (!pass) throw new Refusal('请填写密码');
  }
  if (!isOneOf(FtpSecurity, secure)) throw new Refusal('请选择正确的加密类型');
  if (keepAlive !== 0 && keepAlive !== 1) throw new Refusal('请选择是否开启链接保持');
  if (!keepAliveInterval) throw new Refusal('请填写心跳间隔');
  if (!isOneOf(FtpAddresses, access.ipProtocol)) throw new Refusal('请选择正确的IP协议');
  if (!isOneOf(FtpRoute, access.proxyType)) throw new Refusal('请选择正确的代理类型');
  if (access.proxyType === FtpRoute.proxy && !access.proxyId) throw new Refusal('代理ID不可为空');
}

const isOneOf = (values: Record<string, number>, value: unknown) =>
  Object.values(values).some((one) => one === value);
