import type { Client, ParsedKey } from 'ssh2';

type Sign = (data: Buffer, done: (signature: Buffer) => void) => void;

interface Channel {
  outgoing?: { id: number };
  _init?(): void;
}

/** What the library sends with, of which its types say nothing. */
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

/** By the names of signatures with a key whose own type doesn't say it. */
const HASHES: Partial<Record<string, string>> = {
  'ssh-rsa': 'sha1',
  'rsa-sha2-256': 'sha256',
  'rsa-sha2-512': 'sha512',
};

/**
 * The library waits for each answer before it goes on, which takes a far server's login and files twice as long. OpenSSH
 * is sent at once what it takes one after the other anyway; other servers might lose it. Belongs behind `connect`.
 */
export function sendTogether(client: Client): void {
  const parts = client as unknown as Parts;
  const { _protocol: protocol } = parts;
  const { service, authPK, subsystem } = protocol;
  const isOpenSsh = () => parts._remoteVer?.startsWith('OpenSSH') ?? false;

  // The first attempt to log in, behind the request that there may be some.
  protocol.service = (name) => {
    service.call(protocol, name);
    if (!isOpenSsh()) return;
    const { SERVICE_ACCEPT: goOn } = protocol._handlers;
    protocol._handlers.SERVICE_ACCEPT = undefined;
    goOn?.(protocol, name);
  };

  // The signature, without asking first whether the key would do.
  protocol.authPK = (username, key, algorithm, sign) => {
    const send = (how?: Sign) => authPK.call(protocol, username, key, algorithm, how);
    if (sign || !isOpenSsh()) return send(sign);
    send((data, done) => {
      const signature = key.sign(data, HASHES[algorithm ?? '']) as Buffer | Error;
      // The library asks, and then tells why there is no signature.
      if (signature instanceof Error) send();
      else done(signature);
    });
  };

  // The first packet of a file session, behind the request for one.
  protocol.subsystem = (channel, name, wantsReply) => {
    subsystem.call(protocol, channel, name, wantsReply);
    if (!isOpenSsh()) return;
    const opened = Object.values(parts._chanMgr._channels).find(({ outgoing }) => outgoing?.id === channel);
    opened?._init?.();
  };
}
