import type { Client, ParsedKey } from 'ssh2';

type Sign = (data: Buffer, done: (signature: Buffer) => void) => void;

interface Channel {
  outgoing?: { id: number };
  _init?(): void;
}

/** The parts of the library that send requests. Its types leave them out. */
interface Parts {
  _remoteVer: string | undefined;
  _chanMgr: { _channels: Record<number, Channel> };
  _protocol: {
    _handlers: { SERVICE_ACCEPT?: ((protocol: unknown, name: string) => void) | undefined };
    service(name: string): void;
    authPK(username: string, key: ParsedKey, algorithm?: string, sign?: Sign): void;
    subsystem(channel: number, name: string, wantsReply: boolean): void;
  };
}

/** Hashes by the name of the signature, for RSA keys, whose own type doesn't say which one to use. */
const HASHES: Partial<Record<string, string>> = {
  'ssh-rsa': 'sha1',
  'rsa-sha2-256': 'sha256',
  'rsa-sha2-512': 'sha512',
};

/**
 * Sends several requests at once to OpenSSH servers, which take them one after the other anyway. The library
 * waits for each answer before it goes on, which makes a far server's login and files take twice as long.
 * Other servers might lose requests, so they get them one by one. Call this after `connect`.
 */
export function sendTogether(client: Client): void {
  const parts = client as unknown as Parts;
  const { _protocol: protocol } = parts;
  const { service, authPK, subsystem } = protocol;
  const isOpenSsh = () => parts._remoteVer?.startsWith('OpenSSH') ?? false;

  // Sends the first attempt to log in right behind the request to begin with logins.
  protocol.service = (name) => {
    service.call(protocol, name);
    if (!isOpenSsh()) return;
    const { SERVICE_ACCEPT: goOn } = protocol._handlers;
    protocol._handlers.SERVICE_ACCEPT = undefined;
    goOn?.(protocol, name);
  };

  // Sends the signature without asking first whether the server would take the key.
  protocol.authPK = (username, key, algorithm, sign) => {
    const send = (how?: Sign) => authPK.call(protocol, username, key, algorithm, how);
    if (sign || !isOpenSsh()) return send(sign);
    send((data, done) => {
      const signature = key.sign(data, HASHES[algorithm ?? '']) as Buffer | Error;
      // Sent without a signature, the library asks the server first, and then tells why there is no
      // signature.
      if (signature instanceof Error) send();
      else done(signature);
    });
  };

  // Sends the first packet of a file session right behind the request for the session.
  protocol.subsystem = (channel, name, wantsReply) => {
    subsystem.call(protocol, channel, name, wantsReply);
    if (!isOpenSsh()) return;
    const opened = Object.values(parts._chanMgr._channels).find(({ outgoing }) => outgoing?.id === channel);
    opened?._init?.();
  };
}
