/*
 * Turns the arguments that a model wrote as text into a record, and refuses whatever is not a
 * plain object.
 */
import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { parseJson } from '../../../parse_json';

/** Models leave the arguments out if a tool takes none. */
export function parseCallArguments({ arguments: written }: AgentModelToolCall): Record<string, unknown> {
  // Empty text counts as left out, too: it gives {} without being parsed.
  const args = written ? parseJson(written) : {};
  if (!isPlainRecord(args)) throw new Refusal(say('AGENT_ARGUMENTS_NO_OBJECT'));
  return args;
}
