/** Saved FTP connections as the page sees them, with readable passwords. */
import type { TreeNode } from './ordered_tree';

export const FtpLogin = { user: 0, anonymous: 1 } as const;
export const FtpSecurity = { plain: 0, explicitTls: 1, implicitTls: 2 } as const;
export const FtpAddresses = { any: 0, ipv4: 1, ipv6: 2 } as const;
export const FtpRoute = { direct: 0, proxy: 1 } as const;

/** The data from which an FTP session is opened. */
export interface FtpAccess {
  host: string;
  port: number;
  user: string;
  pass: string;
  /** One of `FtpLogin`; an anonymous login needs neither name nor password. */
  anonymous: number;
  /** One of `FtpSecurity`. */
  secure: number;
  /** How many seconds the server may take to answer. */
  timeout: number;
  /** With 1, the connection is kept alive while nothing happens. */
  keepAlive: number;
  /** In seconds. */
  keepAliveInterval: number;
  /** One of `FtpAddresses`. */
  ipProtocol: number;
  /** One of `FtpRoute`. */
  proxyType: number;
  /** The id of a saved proxy, which may have been deleted since. */
  proxyId: string | null;
}

/**
 * The fields that a form sends. For a missing field, a new connection gets the default, and a saved one keeps
 * its value.
 */
export interface FtpFields extends Partial<FtpAccess> {
  name: string;
  host: string;
  port: number;
  /** Without a group, the connection is at the top level. */
  groupId?: string | null;
  remark?: string;
}

export interface SavedFtpConnection extends FtpAccess {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  /** An empty id stands for the top level. */
  groupId: string | null;
  remark: string;
}

export type FtpNode = TreeNode<'ftp', SavedFtpConnection>;
