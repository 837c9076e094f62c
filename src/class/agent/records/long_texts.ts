import type { Worker } from 'node:worker_threads';
import { Refusal } from '../../../common/errors';
import { startThread } from '../../../common/thread';
import type { AgentErrorCode } from '../../../rules/agent_error_codes';
import { stopRewriting } from '../../database/rewrite';
import { requireKeys, type SecretKeys } from '../../secrets/keys';
import { AgentRefusal } from '../refusal';
import { agentDatabase } from './database';
import type { TextWork } from './text_work';

export interface TextCall {
  id: number;
  file: string;
  name: keyof TextWork;
  args: unknown[];
  /** The keys may have changed since the thread began, so each call brings them along. */
  keys: SecretKeys;
}

export type TextAnswer = { id: number } & (
  | { value: unknown }
  | { failure: string; isRefusal: boolean; code: AgentErrorCode | undefined }
);

interface OpenCall {
  resolve(value: never): void;
  reject(error: Error): void;
}

const calls = new Map<number, OpenCall>();
let thread: Worker | undefined;
let lastId = 0;

/** Runs one function of `textWork` in its thread, after all that was asked for before. */
export async function workWithTexts<Name extends keyof TextWork>(
  name: Name,
  ...args: Parameters<TextWork[Name]>
): Promise<ReturnType<TextWork[Name]>> {
  const file = agentDatabase().$client.name;
  stopRewriting();
  thread ??= start();
  const id = ++lastId;
  thread.postMessage({ id, file, name, args, keys: requireKeys() } satisfies TextCall);
  return new Promise((resolve, reject) => calls.set(id, { resolve, reject }));
}

/**
 * The thread stays until the program ends, unless it runs out of memory; then the next call starts another
 * one.
 */
function start(): Worker {
  const started = startThread('agent_text_thread');
  started.on('message', take);
  started.on('error', (error) => console.error(error));
  started.on('exit', () => {
    thread = undefined;
    for (const { reject } of calls.values()) reject(new Error('The thread for long texts has ended.'));
    calls.clear();
  });
  return started;
}

function failureOf({ failure, isRefusal, code }: Extract<TextAnswer, { failure: string }>): Error {
  if (code) return new AgentRefusal(code, failure);
  return isRefusal ? new Refusal(failure) : new Error(failure);
}

function take(answer: TextAnswer): void {
  const call = calls.get(answer.id);
  calls.delete(answer.id);
  if ('value' in answer) call?.resolve(answer.value as never);
  else call?.reject(failureOf(answer));
}
