import { common, newId, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { LoginPurpose, LoginQuestions, ShownProof, TrustNotice } from '../../types/trust';
import type { KnownHosts, ServerAddress } from './known_hosts';

/**
 * A key or certificate that a server has shown, and the store that remembers it once the person has accepted
 * it.
 */
export interface Proof {
  type: string;
  /** The key or certificate in the form in which servers send it. */
  content: Buffer;
  shown: ShownProof;
  store: KnownHosts;
}

interface OpenNotice {
  notice: TrustNotice;
  /** Stores the person's yes. */
  remember?: () => void;
  /** Called with the answers that the person has written. */
  take?: (answers: string[]) => void;
  /** Forgets the server, so that the next connection asks about it as a new one. */
  forget?: () => void;
  /** The connections that are waiting for the answer. */
  waiting: Set<(trusted: boolean) => void>;
}

const open = new Map<string, OpenNotice>();

/** The notices that the person hasn't answered yet, the oldest first. */
export function openNotices(): TrustNotice[] {
  return [...open.values()].map(({ notice }) => notice);
}

/** Asks the person about a key or certificate that isn't known for the server. */
export function askToTrust(address: ServerAddress, proof: Proof, signal: AbortSignal): Promise<boolean> {
  const { type, content, shown, store } = proof;
  const notice: TrustNotice = { ...noticeFacts('unknown', address, shown), kind: 'unknown', offered: shown };
  return ask(notice, { remember: () => store.add(notice, content, type) }, signal);
}

/** Asks whether a password may be sent to the server as plain text. */
export function askToSendPlainly(
  address: ServerAddress,
  remember: () => void,
  signal: AbortSignal,
): Promise<boolean> {
  return ask({ ...noticeFacts('unencrypted', address), kind: 'unencrypted' }, { remember }, signal);
}

/** Asks the person the questions that a server has at a login; undefined without an answer. */
export async function askLoginQuestions(
  address: ServerAddress & { username: string },
  purpose: LoginPurpose,
  questions: LoginQuestions,
  signal: AbortSignal,
): Promise<string[] | undefined> {
  let given: string[] | undefined;
  const take = (answers: string[]) => {
    given = answers;
  };
  const { username } = address;
  // Each login gets its own question, since a code can often be used only once.
  const facts = { ...noticeFacts('login', address), id: newId() };
  await ask({ ...facts, kind: 'login', username, purpose, ...questions }, { take }, signal);
  return given;
}

/**
 * Shows a notice, and waits for the answer. Connections with the same question share one notice, which is
 * withdrawn when none of them waits any more. Without a window the answer is no.
 */
function ask(
  notice: TrustNotice,
  onYes: Pick<OpenNotice, 'remember' | 'take'>,
  signal: AbortSignal,
): Promise<boolean> {
  if (!common.mainWindow || signal.aborted) return Promise.resolve(false);
  return new Promise((resolve) => {
    const { id } = notice;
    const entry = open.get(id) ?? { notice, ...onYes, waiting: new Set() };
    entry.waiting.add(resolve);
    show(entry);
    signal.addEventListener('abort', () => {
      if (entry.waiting.delete(resolve) && entry.waiting.size === 0) close(id);
      resolve(false);
    });
  });
}

/** Tells the person that a server shows another key or certificate than before. */
export function reportChange(address: ServerAddress, { shown, store }: Proof, known: ShownProof[]): void {
  const notice: TrustNotice = {
    ...noticeFacts('changed', address, shown),
    kind: 'changed',
    offered: shown,
    known,
  };
  show({ notice, forget: () => store.forget(notice), waiting: new Set() });
}

/** Accepts what the notice is about, from now on. */
export function trust(id: string): void {
  const remember = open.get(id)?.remember;
  if (!remember) throw new Refusal(say('TRUST_QUESTION_GONE'));
  remember();
  settle(id, true);
}

/** Sends the person's answers to the server, in the order of its questions. */
export function answerQuestions(id: string, answers: string[]): void {
  const take = open.get(id)?.take;
  if (!take) throw new Refusal(say('TRUST_QUESTION_GONE'));
  take(answers.map(String));
  settle(id, true);
}

/** Refuses the question this time, or closes a notice about a change. */
export function dismiss(id: string): void {
  settle(id, false);
}

/**
 * Forgets what the server used to show, so that the next connection asks about the new key or certificate.
 */
export function forgetKnown(id: string): void {
  const forget = open.get(id)?.forget;
  if (!forget) throw new Refusal(say('TRUST_QUESTION_GONE'));
  forget();
  close(id);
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

/** The fields are named one by one, since the address may be part of a record that holds secrets. */
function noticeFacts(kind: TrustNotice['kind'], { host, port, road }: ServerAddress, offered?: ShownProof) {
  const id = [kind, host, port, offered?.fingerprint, road].join(' ');
  return { id, host, port, road };
}
