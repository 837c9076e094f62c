import type { ServerHostKeyAlgorithm } from 'ssh2';
import { Refusal } from '../../common/errors';
import { say, sayNames } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { ShownProof } from '../../types/trust';
import {
  fingerprint,
  isNamedByRoad,
  type KnownKey,
  keyType,
  knownHosts,
  type ServerAddress,
} from './known_hosts';
import type { Proof } from './notices';

/** Sorted by preference. One type of key can have several algorithms. */
const ALGORITHMS: { type: string; algorithm: ServerHostKeyAlgorithm }[] = [
  { type: 'ssh-ed25519', algorithm: 'ssh-ed25519' },
  { type: 'ecdsa-sha2-nistp256', algorithm: 'ecdsa-sha2-nistp256' },
  { type: 'ecdsa-sha2-nistp384', algorithm: 'ecdsa-sha2-nistp384' },
  { type: 'ecdsa-sha2-nistp521', algorithm: 'ecdsa-sha2-nistp521' },
  { type: 'ssh-rsa', algorithm: 'rsa-sha2-512' },
  { type: 'ssh-rsa', algorithm: 'rsa-sha2-256' },
  { type: 'ssh-rsa', algorithm: 'ssh-rsa' },
  // Only old devices have no other type.
  { type: 'ssh-dss', algorithm: 'ssh-dss' },
];

/** The `level` of the error when a connection is refused because of the server's key. */
const HOST_KEY_LEVEL = 'host-key';

/** The server isn't proved to be the one that is meant. */
export class HostKeyError extends Refusal {
  readonly level = HOST_KEY_LEVEL;
}

/** Thrown if nobody has confirmed the server's key. */
export class UntrustedHostKeyError extends HostKeyError {
  constructor(key: Buffer) {
    super(say('HOST_KEY_UNTRUSTED', { fingerprint: fingerprint(key) }));
  }
}

/** Thrown if the server shows another key than the ones by which it is known. */
export class ChangedHostKeyError extends HostKeyError {
  constructor(
    key: Buffer,
    readonly known: KnownKey[],
  ) {
    const before = sayNames(known.map((one) => fingerprint(one.key)));
    super(say('HOST_KEY_CHANGED', { before, fingerprint: fingerprint(key) }));
  }
}

export function hostKeyProof(content: Buffer): Proof {
  const type = keyType(content);
  return { type, content, shown: shownKey({ type, key: content }), store: knownHosts() };
}

export const shownKey = ({ type, key }: Pick<KnownKey, 'type' | 'key'>): ShownProof => ({
  type,
  fingerprint: fingerprint(key),
});

/** Call this before each connection. The connection reads the known keys twice, and can't wait for them. */
export async function lookUpHostKeys(address: ServerAddress): Promise<void> {
  try {
    const { host, port } = address;
    await Promise.all([address, { host, port }].map((one) => knownHosts().lookUp(one)));
  } catch {
    // The connection will fail with the same error and report it.
  }
}

/**
 * The algorithms to ask a server for. Those of its known keys come first, since it would otherwise show
 * another key and seem to be a different server.
 */
export function hostKeyAlgorithms(address: ServerAddress): ServerHostKeyAlgorithm[] {
  const { own, general } = readKeys(address);
  const knownTypes = (own.some(isTrusted) ? own : general).filter(isTrusted).map((one) => one.type);
  const known = ALGORITHMS.filter(({ type }) => knownTypes.includes(type));
  return [...new Set([...known, ...ALGORITHMS])].map(({ algorithm }) => algorithm);
}

/** True for the key by which the server is known, false for a new server; throws for any other key. */
export function isKnownHostKey(address: ServerAddress, key: Buffer): boolean {
  const { own, general } = readKeys(address);
  const same = [...own, ...general].filter((one) => one.key.equals(key));
  if (same.some((one) => one.revoked)) {
    throw new HostKeyError(say('HOST_KEY_REVOKED'));
  }
  if (same.length > 0) return true;
  const known = own.filter(isTrusted);
  if (known.length > 0) throw new ChangedHostKeyError(key, known);
  return false;
}

const isTrusted = (one: KnownKey) => !one.revoked;

/**
 * `general` are the keys that are known for the same address without a proxy or jump host. They may belong to
 * another server, so a different one among them means nothing.
 */
function readKeys(address: ServerAddress): { own: KnownKey[]; general: KnownKey[] } {
  try {
    const own = knownHosts().find(address);
    const { host, port } = address;
    return { own, general: isNamedByRoad(address) ? knownHosts().find({ host, port }) : [] };
  } catch (error) {
    throw new HostKeyError(say('HOST_KEYS_UNREADABLE', { reason: reasonOf(error) }));
  }
}
