/** Reads the arguments of a call, as a model writes them. Each is wholly right, or refused. */
import { isPlainRecord } from '../../../../rules/records';
import { LocalAgentContextError } from '../../policy/local_errors';

export type Fields = Readonly<Record<string, unknown>>;

/** A getter is refused unread: it could answer otherwise the next time. */
export function readFields(request: unknown, allowed: readonly string[]): Fields {
  if (!isPlainRecord(request)) throw invalidInput();
  const fields = Reflect.ownKeys(request).map((key) => {
    const member = Object.getOwnPropertyDescriptor(request, key);
    const isAllowed = typeof key === 'string' && allowed.includes(key);
    if (!isAllowed || !member?.enumerable || !('value' in member)) throw invalidInput();
    return [key, member.value];
  });
  return Object.fromEntries(fields);
}

export function requireInteger(value: unknown, least: number, most: number): number {
  if (!Number.isSafeInteger(value) || Number(value) < least || Number(value) > most) throw invalidInput();
  return Number(value);
}

export const invalidInput = () => new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
