export const ProxyProtocol = { http: 0, https: 1, socks5: 2 } as const;

/** A proxy server as the person enters it, with a readable password. */
export interface ProxyFields {
  name: string;
  host: string;
  port: number;
  /** One of `ProxyProtocol`. */
  protocol: number;
  /** Empty when the proxy needs no login. */
  user: string;
  pass: string;
}

export interface ProxyRecord extends ProxyFields {
  id: string;
  createdTime: string;
  updatedTime: string;
}
