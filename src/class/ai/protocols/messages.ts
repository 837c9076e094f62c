/** What all protocols need to read conversations and answers. */
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import type { AiMessage, AiProviderState } from './adapter';

/** All instructions in one text, for protocols that keep them apart from the conversation. */
export const systemTextOf = (messages: AiMessage[]): string =>
  messages.flatMap(({ role, content }) => (role === 'system' && content ? content : [])).join('\n');

/** The saved state, if it is one of this protocol: the provider may have been changed since. */
export function providerStateOf(
  state: unknown,
  protocol: AiProviderState['protocol'],
): Record<string, unknown> | undefined {
  return isPlainRecord(state) && state.protocol === protocol ? state : undefined;
}

/** The arguments of a call as an object, even if the model wrote none: the services refuse anything else. */
export function parseArguments(text: string): Record<string, unknown> {
  const value = parseJson(text);
  return isPlainRecord(value) ? value : {};
}

/**
 * The same as text. Services refuse a call whose arguments are empty or broken, and with it the rest of the
 * task.
 */
export const argumentsText = (text: string): string => (isPlainRecord(parseJson(text)) ? text : '{}');

/** One record for all, since each of thousands of events leaves several out. */
const NO_RECORD: Record<string, unknown> = Object.freeze({});

/** Reads a member of an answer, which may hold anything. */
export const recordOf = (value: unknown): Record<string, unknown> =>
  isPlainRecord(value) ? value : NO_RECORD;
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const countOf = (value: unknown): number => (typeof value === 'number' ? value : 0);
