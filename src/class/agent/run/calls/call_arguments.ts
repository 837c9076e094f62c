/*
 * Turns the arguments a model has written into a plain record, and refuses anything else.
 */
import { Refusal } from '../../../../common/errors';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { parseJson } from '../../../parse_json';

/** Models leave them out where a tool takes none. */
export function parseCallArguments({ arguments: written }: AgentModelToolCall): Record<string, unknown> {
  // An empty string is no valid JSON, so it never reaches the parser.
  const args = written ? parseJson(written) : {};
  if (!isPlainRecord(args)) throw new Refusal('工具参数不是合法的 JSON 对象');
  return args;
}
