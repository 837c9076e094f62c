import { X509Certificate } from 'node:crypto';
import type { Socket } from 'node:net';
import tls, { type TLSSocket } from 'node:tls';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import { proofOf } from '../../common/tls_host';
import type { ShownProof } from '../../types/trust';
import { type KnownKey, knownServers, type ServerAddress } from './known_hosts';
import { askToTrust, type Proof, reportChange } from './notices';

/** Stands for a known certificate: accepts any that an authority vouches for, and no other. */
export const VOUCHED_FOR = 'vouched for';
/** Stands for a known certificate: accepts any. */
export const ANY_CERTIFICATE = 'any';

/** The types that the store uses for servers with a certificate. */
const CERTIFICATE = 'x509';
const AUTHORITY = 'authority';

/** Thrown if no authority vouches for the server, and it isn't known by this certificate. */
export class UnknownCertificate extends Refusal {
  constructor(readonly content: Buffer) {
    super(say('CERTIFICATE_UNTRUSTED'));
  }

  /** The fingerprint in the form in which known certificates are compared. */
  get fingerprint(): string {
    return new X509Certificate(this.content).fingerprint256;
  }
}

/** Thrown if the server is known by another certificate. */
export class ChangedCertificate extends Refusal {
  constructor(fingerprint: string) {
    super(say('CERTIFICATE_CHANGED', { fingerprint }));
  }
}

export interface SecureTarget {
  host: string;
  port: number;
  /** The connection to use, unless it is a direct one. */
  socket?: Socket;
}

/**
 * Opens a TLS connection, and checks the certificate before anything is sent. A certificate that an authority
 * vouches for is always accepted, any other only if it is the known one.
 */
export function openSecurely(
  target: SecureTarget,
  known: string,
  signal?: AbortSignal,
): Promise<{ socket: TLSSocket; certificate: string }> {
  return new Promise((resolve, reject) => {
    const socket = tls.connect({
      ...target,
      ...proofOf(target.host),
      ALPNProtocols: ['http/1.1'],
      // The certificate is checked below, since the library would refuse every server that signs its own.
      rejectUnauthorized: false,
    });
    const fail = (reason: unknown) => {
      socket.destroy();
      signal?.removeEventListener('abort', cancel);
      reject(reason);
    };
    const cancel = () => fail(signal?.reason);
    signal?.addEventListener('abort', cancel);
    socket.on('error', fail);
    socket.once('secureConnect', () => {
      try {
        const certificate = requireCertificate(socket, known);
        signal?.removeEventListener('abort', cancel);
        // An error that comes before the socket's owner listens must not end the program, so this listener
        // stays.
        resolve({ socket, certificate });
      } catch (error) {
        fail(error);
      }
    });
  });
}

/**
 * Gives the certificate by which the server can be known; throws if it isn't accepted. Nothing may be sent
 * before this.
 */
export function requireCertificate(socket: TLSSocket, known: string): string {
  if (socket.authorized) return VOUCHED_FOR;
  const { raw, fingerprint256 } = socket.getPeerCertificate();
  if (known !== ANY_CERTIFICATE && fingerprint256 !== known) throw new UnknownCertificate(raw);
  return fingerprint256;
}

/** The certificate by which the person knows a server; empty for a new server. */
export function knownCertificate(address: ServerAddress): string {
  const [known] = readKnown(address);
  if (!known) return '';
  return known.type === AUTHORITY ? VOUCHED_FOR : shownCertificate(known).fingerprint;
}

/**
 * Notes that an authority vouches for the server. If it later shows a certificate that it has signed itself,
 * it is another server.
 */
export function noteAuthority(address: ServerAddress): void {
  if (readKnown(address).length === 0) knownServers().add(address, Buffer.from(AUTHORITY), AUTHORITY);
}

/** Called when the person says that the server has a new certificate. */
export const forgetCertificate = (address: ServerAddress) => knownServers().forget(address);

/** Asks the person about the certificate of a new server. If the server is known by another one, throws. */
export async function requireTrust(
  address: ServerAddress,
  { content }: UnknownCertificate,
  signal: AbortSignal,
): Promise<void> {
  const shown = shownCertificate({ type: CERTIFICATE, key: content });
  const proof: Proof = { type: CERTIFICATE, content, shown, store: knownServers() };
  const known = readKnown(address);
  if (known.length > 0) {
    reportChange(address, proof, known.map(shownCertificate));
    throw new ChangedCertificate(shown.fingerprint);
  }
  const trusted = await askToTrust(address, proof, signal);
  signal.throwIfAborted();
  if (!trusted) throw new UnknownCertificate(content);
}

function readKnown(address: ServerAddress): KnownKey[] {
  try {
    return knownServers()
      .find(address)
      .filter(({ type }) => type === CERTIFICATE || type === AUTHORITY);
  } catch (error) {
    throw new Refusal(say('KNOWN_SERVERS_UNREADABLE', { reason: reasonOf(error) }));
  }
}

function shownCertificate({ type, key }: Pick<KnownKey, 'type' | 'key'>): ShownProof {
  if (type === AUTHORITY) return { type, fingerprint: say('CERTIFICATE_OF_AUTHORITY') };
  const { subject, issuer, validTo, fingerprint256 } = new X509Certificate(key);
  const certificate = {
    holder: nameIn(subject),
    issuer: nameIn(issuer),
    until: new Date(validTo).toISOString().slice(0, 10),
  };
  return { type, fingerprint: fingerprint256, certificate };
}

/** The common name, or the whole text if there is none. */
const nameIn = (names: string) => /^CN=(.*)$/m.exec(names)?.[1] ?? names.replaceAll('\n', ', ');
