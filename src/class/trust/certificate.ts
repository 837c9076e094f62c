import type { Socket } from 'node:net';
import tls, { type TLSSocket } from 'node:tls';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { proofOf } from '../../common/tls_host';

/** Most panels sign their certificate themselves, so each is known by the one that it showed when it was bound. */
export interface CertificateMemory {
  /** Empty when the panel has not shown one yet. */
  known(): string;
  remember(certificate: string): void;
}

/** Stands for any certificate that an authority vouches for, and as the known one lets in no other. */
export const VOUCHED_FOR = 'vouched for';

export class UnknownCertificate extends Refusal {
  constructor() {
    super(say('PANEL_CERTIFICATE_UNTRUSTED'));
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
 * is always good, any other only when it is the known one, or when none is known yet.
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
      // Looked at below: the strict way would refuse every panel that signs for itself.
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
      const certificate = socket.authorized ? VOUCHED_FOR : socket.getPeerCertificate().fingerprint256;
      if (!socket.authorized && known !== '' && certificate !== known) return fail(new UnknownCertificate());
      signal?.removeEventListener('abort', cancel);
      // An error before its owner listens must not end the program, so ours stays.
      resolve({ socket, certificate });
    });
  });
}
