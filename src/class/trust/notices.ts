import { common, newId, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { LoginPurpose, LoginQuestions, ShownProof, TrustNotice } from '../../types/trust';
import type { KnownHosts, ServerAddress } from './known_hosts';

/** What a server proves itself by, and the store that remembers a yes to it. */
export interface Proof {
  type: string;
  /** As servers send it. */
  content: Buffer;
  shown: ShownProof;
  store: KnownHosts;
}

interface OpenNotice {
  notice: TrustNotice;
  /** A yes stands here from then on. */
  remember?: () => void;
  /** Gets what the person has written. */
  take?: (answers: string[]) => void;
  /** Lets the server be met anew. */
  forget?: () => void;
  /** The connections that wait for the answer. */
  waiting: Set<(trusted: boolean) => void>;
}

const open = new Map<string, OpenNotice>();

/** What the person has not answered yet, oldest first. */
export function openNotices(): TrustNotice[] {
  return [...open.values()].map(({ notice }) => notice);
}

/** Asks the person about a key or certificate that the server is not known by. */
export function askToTrust(address: ServerAddress, proof: Proof, signal: AbortSignal): Promise<boolean> {
  const { type, content, shown, store } = proof;
  const notice: TrustNotice = { ...noticeFacts('unknown', address, shown), kind: 'unknown', offered: shown };
  return ask(notice, { remember: () => store.add(notice, content, type) }, signal);
}

/** Asks whether a password may travel to the server as plain text. */
export function askToSendPlainly(
  address: ServerAddress,
  remember: () => void,
  signal: AbortSignal,
): Promise<boolean> {
  return ask({ ...noticeFacts('unencrypted', address), kind: 'unencrypted' }, { remember }, signal);
}

/** Asks what a server wants to know from the person who logs in; undefined without an answer. */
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
  // A code often serves once, so that no two logins share their question.
  const facts = { ...noticeFacts('login', address), id: newId() };
  await ask({ ...facts, kind: 'login', username, purpose, ...questions }, { take }, signal);
  return given;
}

/**
 * Connections that meet the same thing share one question; it is withdrawn when none of them waits any more. Without
 * a window the answer is no.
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

/** Says yes, from now on. */
export function trust(id: string): void {
  const remember = open.get(id)?.remember;
  if (!remember) throw new Refusal(say('TRUST_QUESTION_GONE'));
  remember();
  settle(id, true);
}

/** Sends the answers, in the order of the questions, to the server that has asked. */
export function answerQuestions(id: string, answers: string[]): void {
  const take = open.get(id)?.take;
  if (!take) throw new Refusal(say('TRUST_QUESTION_GONE'));
  take(answers.map(String));
  settle(id, true);
}

/** Refuses this once, or puts the news of a change away. */
export function dismiss(id: string): void {
  settle(id, false);
}

/** Forgets what a server used to show, so that the next connection asks about the new one. */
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

/** Named one by one: an address may be part of a record that holds secrets. */
function noticeFacts(kind: TrustNotice['kind'], { host, port, road }: ServerAddress, offered?: ShownProof) {
  const id = [kind, host, port, offered?.fingerprint, road].join(' ');
  return { id, host, port, road };
}
