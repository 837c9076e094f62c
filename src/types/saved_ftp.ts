/** Saved FTP connections, as the page sees them: passwords are plain. */
import type { TreeNode } from './ordered_tree';

export const FtpLogin = { user: 0, anonymous: 1 } as const;
export const FtpSecurity = { plain: 0, explicitTls: 1, implicitTls: 2 } as const;
export const FtpAddresses = { any: 0, ipv4: 1, ipv6: 2 } as const;
export const FtpRoute = { direct: 0, proxy: 1 } as const;

/** What a session is opened from. */
export interface FtpAccess {
  host: string;
  port: number;
  user: string;
  pass: string;
  /** One of `FtpLogin`; an anonymous login needs neither name nor password. */
  anonymous: number;
  /** One of `FtpSecurity`. */
  secure: number;
  /** Seconds that the server may take to answer. */
  timeout: number;
  /** 1 keeps the connection alive while nothing happens. */
  keepAlive: number;
  /** Seconds. */
  keepAliveInterval: number;
  /** One of `FtpAddresses`. */
  ipProtocol: number;
  /** One of `FtpRoute`. */
  proxyType: number;
  /** Of a saved proxy, which may have been deleted since. */
  proxyId: string | null;
}

/** What a form sends. A new connection takes the usual value for whatever is missing, a saved one keeps its own. */
export interface FtpFields extends Partial<FtpAccess> {
  name: string;
  host: string;
  port: number;
  /** Without a group the connection stands at the top level. */
  groupId?: string | null;
  remark?: string;
}

export interface SavedFtpConnection extends FtpAccess {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  /** The empty text is the top level. */
  groupId: string | null;
  remark: string;
}

export type FtpNode = TreeNode<'ftp', SavedFtpConnection>;
