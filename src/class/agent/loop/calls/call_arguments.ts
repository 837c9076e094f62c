import { Refusal } from '../../../../common/errors';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { parseJson } from '../../../parse_json';
import type { AgentToolDefinition } from '../../tools/tool';

/** Models leave them out where a tool takes none. */
export function parseCallArguments({ arguments: written }: AgentModelToolCall): Record<string, unknown> {
  const args = written ? parseJson(written) : {};
  if (!isPlainRecord(args)) throw new Refusal('工具参数不是合法的 JSON 对象');
  return args;
}

/**
 * Refuses a call without what its tool can't do without: the model hears of it at once, and nobody is asked about a
 * call that could only fail. Whether the values make sense, the tool says itself.
 */
export function requireArguments(
  { parameters: { required, properties } }: AgentToolDefinition,
  args: Record<string, unknown>,
): void {
  const names = Array.isArray(required) ? required.map(String) : [];
  const schemas = isPlainRecord(properties) ? properties : {};
  const isMissing = (name: string) => {
    const schema = schemas[name];
    const isText = isPlainRecord(schema) && schema.type === 'string';
    return isText ? typeof args[name] !== 'string' : args[name] === undefined;
  };
  const missing = names.filter(isMissing);
  if (missing.length > 0) throw new Refusal(`缺少工具参数：${missing.join('、')}`);
}
