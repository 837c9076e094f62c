/** The parts of an address as people write and paste it. */
export interface TypedAddress {
  host: string;
  user?: string;
  port?: number;
}

/** One or several options of `ssh` in a word. The value of the last one is its rest, or else the next word. */
const OPTIONS = /^-[^BbcDEeFIiJLlmOoPpQRSWw]*(?:(?<option>.)(?<value>.*))?$/;

/** The address in `ssh -i key.pem -p 2222 user@host`, as it is copied from a manual or a provider's page. */
export function readCommand(text: string): TypedAddress | undefined {
  const [program, ...words] = text.trim().split(/\s+/);
  if (program !== 'ssh') return undefined;
  const given: Record<string, string | undefined> = {};
  let target = '';
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const { option, value } = OPTIONS.exec(word)?.groups ?? {};
    if (option) given[option] = value || words.shift();
    else if (word.startsWith('-')) continue;
    // What follows the server is run on it.
    else if (target) break;
    else target = word;
  }
  if (!target) return undefined;
  const { l: user, p: port } = given;
  return { ...(user ? { user } : {}), ...(port ? { port: Number(port) || 0 } : {}), ...readAddress(target) };
}

/** Takes `user@host:port` apart. What has several colons is an IPv6 address, whose port stands behind brackets. */
export function readAddress(text: string): TypedAddress {
  // Of a whole URL, a path may follow.
  const address = text.trim().replace(/^[a-z]+:\/\/([^/]*).*$/s, '$1');
  const [, user, rest = ''] = /^(?:(.*)@)?(.*?)\/?$/s.exec(address) ?? [];
  const [, bracketed, plain, port] = /^(?:\[([^\]]+)\]|([^:]+))(?::(\d{1,5}))?$/.exec(rest) ?? [];
  return {
    host: bracketed ?? plain ?? rest,
    ...(user ? { user } : {}),
    ...(port ? { port: Number(port) } : {}),
  };
}

/** The other way round, without which an IPv6 address would run into its port. */
export const hostAndPort = (host: string, port: number): string =>
  `${host.includes(':') ? `[${host}]` : host}:${port}`;
