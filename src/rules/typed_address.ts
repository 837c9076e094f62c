/** The parts of an address as people write and paste it. */
export interface TypedAddress {
  host: string;
  user?: string;
  port?: number;
}

/** Takes `user@host:port` apart. What has several colons is an IPv6 address, whose port stands behind brackets. */
export function readAddress(text: string): TypedAddress {
  const [, user, rest = ''] = /^(?:[a-z]+:\/\/)?(?:(.*)@)?(.*?)\/?$/s.exec(text.trim()) ?? [];
  const [, bracketed, plain, port] = /^(?:\[([^\]]+)\]|([^:]+))(?::(\d{1,5}))?$/.exec(rest) ?? [];
  return {
    host: bracketed ?? plain ?? rest,
    ...(user ? { user } : {}),
    ...(port ? { port: Number(port) } : {}),
  };
}
