import { common, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { ShownKey, TrustNotice } from '../../types/trust';
import { fingerprint, type KnownKey, keyType, knownHosts, type ServerAddress } from './known_hosts';

interface OpenNotice {
  notice: TrustNotice;
  key: Buffer;
  /** The connections that wait for the answer. */
  waiting: Set<(trusted: boolean) => void>;
}

const open = new Map<string, OpenNotice>();

/** What the person has not answered yet, oldest first. */
export function openNotices(): TrustNotice[] {
  return [...open.values()].map(({ notice }) => notice);
}

/**
 * Asks the person about a key that the server is not known by. Connections that meet the same key
 * share one question; it is withdrawn when none of them waits any more. Without a window the answer
 * is no.
 */
export function askToTrust(address: ServerAddress, key: Buffer, signal: AbortSignal): Promise<boolean> {
  if (!common.mainWindow) return Promise.resolve(false);
  return new Promise((resolve) => {
    const notice: TrustNotice = { ...noticeFacts('unknown', address, key), kind: 'unknown' };
    const { id } = notice;
    const entry = open.get(id) ?? { notice, key, waiting: new Set() };
    entry.waiting.add(resolve);
    show(entry);
    signal.addEventListener('abort', () => {
      if (entry.waiting.delete(resolve) && entry.waiting.size === 0) close(id);
      resolve(false);
    });
  });
}

/** Tells the person that a server shows another key than before. */
export function reportChangedKey(address: ServerAddress, key: Buffer, known: KnownKey[]): void {
  const before = known.map((one) => shown(one.type, one.key));
  const notice: TrustNotice = {
    ...noticeFacts('changed', address, key),
    kind: 'changed',
    known: before,
  };
  show({ notice, key, waiting: new Set() });
}

/** From now on the server is known by this key. */
export function trust(id: string): void {
  const { notice, key } = requireNotice(id, 'unknown');
  knownHosts().add(notice, key);
  settle(id, true);
}

/** Refuses an unknown key this once, or puts the news of a changed one away. */
export function dismiss(id: string): void {
  settle(id, false);
}

/** Forgets the keys that a server used to show, so that the next connection asks about the new one. */
export function forgetKnownKeys(id: string): void {
  knownHosts().forget(requireNotice(id, 'changed').notice);
  close(id);
}

function requireNotice(id: string, kind: TrustNotice['kind']): OpenNotice {
  const entry = open.get(id);
  if (entry?.notice.kind !== kind) throw new Refusal(say('HOST_KEY_QUESTION_GONE'));
  return entry;
}

function settle(id: string, trusted: boolean): void {
  const answers = [...(open.get(id)?.waiting ?? [])];
  open.get(id)?.waiting.clear();
  close(id);
  for (const answer of answers) answer(trusted);
}

function show(entry: OpenNotice): void {
  open.set(entry.notice.id, entry);
  sendToPage('trust', openNotices());
}

function close(id: string): void {
  if (open.delete(id)) sendToPage('trust', openNotices());
}

/** Named one by one: an address may be part of a record that holds secrets. */
function noticeFacts(kind: TrustNotice['kind'], { host, port, road }: ServerAddress, key: Buffer) {
  const offered = shown(keyType(key), key);
  const id = [kind, host, port, offered.fingerprint, road].join(' ');
  return { id, host, port, road, offered };
}

function shown(type: string, key: Buffer): ShownKey {
  return { type, fingerprint: fingerprint(key) };
}
