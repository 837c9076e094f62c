/** The parts of an address that a person has typed or pasted. */
export interface TypedAddress {
  host: string;
  user?: string;
  port?: number;
}

/** An address with plain digits and full stops for the wide ones, which Chinese input methods type. */
export const plainAddress = (text: string): string => text.normalize('NFKC').replaceAll('。', '.');

/**
 * Matches a word with one or more options of `ssh`. The last one's value is the rest of the word or, if there
 * is none, the next word.
 */
const OPTIONS = /^-[^BbcDEeFIiJLlmOoPpQRSWw]*(?:(?<option>.)(?<value>.*))?$/;

/**
 * Reads the address from a command such as `ssh -i key.pem -p 2222 user@host`, which people copy from a
 * manual or a provider's page.
 */
export function readCommand(text: string): TypedAddress | undefined {
  const [program, ...words] = text.trim().split(/\s+/);
  if (program !== 'ssh') return undefined;
  const given: Record<string, string | undefined> = {};
  let target = '';
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const { option, value } = OPTIONS.exec(word)?.groups ?? {};
    if (option) given[option] = value || words.shift();
    else if (word.startsWith('-')) continue;
    // The words after the server are a command to run there.
    else if (target) break;
    else target = word;
  }
  if (!target) return undefined;
  const { l: user, p: port } = given;
  return { ...(user ? { user } : {}), ...(port ? { port: Number(port) || 0 } : {}), ...readAddress(target) };
}

/**
 * Splits `user@host:port` into its parts. A host with several colons is an IPv6 address, which needs brackets
 * if a port follows.
 */
export function readAddress(text: string): TypedAddress {
  // If the text is a URL, only the part between `//` and the path counts.
  const address = plainAddress(text.trim()).replace(/^[a-z]+:\/\/([^/]*).*$/s, '$1');
  const [, user, rest = ''] = /^(?:(.*)@)?(.*?)\/?$/s.exec(address) ?? [];
  const [, bracketed, plain, port] = /^(?:\[([^\]]+)\]|([^:]+))(?::(\d{1,5}))?$/.exec(rest) ?? [];
  return {
    host: bracketed ?? plain ?? rest,
    ...(user ? { user } : {}),
    ...(port ? { port: Number(port) } : {}),
  };
}

/** Joins host and port. An IPv6 address gets brackets, so that it can be told from the port. */
export const hostAndPort = (host: string, port: number): string =>
  `${host.includes(':') ? `[${host}]` : host}:${port}`;
