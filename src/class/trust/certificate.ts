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

/** As the known certificate: any that an authority vouches for, and no other. */
export const VOUCHED_FOR = 'vouched for';
/** As the known certificate: whichever the server shows. */
export const ANY_CERTIFICATE = 'any';

/** The types under which a server stands in the store. */
const CERTIFICATE = 'x509';
const AUTHORITY = 'authority';

/** No authority vouches for the server, and it isn't known by this certificate. */
export class UnknownCertificate extends Refusal {
  constructor(readonly content: Buffer) {
    super(say('CERTIFICATE_UNTRUSTED'));
  }

  /** As a known certificate is compared. */
  get fingerprint(): string {
    return new X509Certificate(this.content).fingerprint256;
  }
}

export interface SecureTarget {
  host: string;
  port: number;
  /** Carries the connection where it is not a direct one. */
  socket?: Socket;
}

/**
 * Opens a TLS connection and looks at the certificate before anything is sent. One that an authority vouches for
 * is always good, any other only when it is the known one.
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
      // Looked at below: the strict way would refuse every server that signs for itself.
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
        // An error before its owner listens must not end the program, so ours stays.
        resolve({ socket, certificate });
      } catch (error) {
        fail(error);
      }
    });
  });
}

/** Gives what the server has shown, as it can be known by; fails unless it is good. Nothing may be sent before. */
export function requireCertificate(socket: TLSSocket, known: string): string {
  if (socket.authorized) return VOUCHED_FOR;
  const { raw, fingerprint256 } = socket.getPeerCertificate();
  if (known !== ANY_CERTIFICATE && fingerprint256 !== known) throw new UnknownCertificate(raw);
  return fingerprint256;
}

/** What the person knows a server by; empty for one never met. */
export function knownCertificate(address: ServerAddress): string {
  const [known] = readKnown(address);
  if (!known) return '';
  return known.type === AUTHORITY ? VOUCHED_FOR : shownCertificate(known).fingerprint;
}

/** Whoever signs for himself there later is somebody else. */
export function noteAuthority(address: ServerAddress): void {
  if (readKnown(address).length === 0) knownServers().add(address, Buffer.from(AUTHORITY), AUTHORITY);
}

/** The person says that the server has got another one. */
export const forgetCertificate = (address: ServerAddress) => knownServers().forget(address);

/** Asks the person about the certificate of a server never met, and refuses any other that isn't known. */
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
    throw new Refusal(say('CERTIFICATE_CHANGED', { fingerprint: shown.fingerprint }));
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

/** The common name, or all of it. */
const nameIn = (names: string) => /^CN=(.*)$/m.exec(names)?.[1] ?? names.replaceAll('\n', ', ');
