/** Limits and reads the answers of models that are asked for JSON, whatever stands around it. */
import { Refusal } from '../../../common/errors';
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import { trimmedText } from '../../trimmed_text';

/** The limits of an answer in tokens. Reasoning counts, too, so that a short answer still needs room. */
interface OutputBudget {
  least: number;
  usual: number;
  most: number;
}

/** `wanted` is 0 for a model that has no limit of its own. */
export const outputTokens = (wanted: number, { least, usual, most }: OutputBudget): number =>
  Math.min(Math.max(wanted || usual, least), most);

/** `missing` is the error for an answer without JSON, and `broken` the one for JSON that can't be read. */
export function parseJsonAnswer(content: string, missing: string, broken: string): Record<string, unknown> {
  const start = content.indexOf('{');
  const end = content.lastIndexOf('}');
  if (start < 0 || end <= start) throw new Refusal(missing);
  const answer = parseJson(content.slice(start, end + 1));
  if (!isPlainRecord(answer)) throw new Refusal(broken);
  return answer;
}

export function boundedText(value: unknown, label: string, maxChars: number): string {
  const text = trimmedText(value);
  if (!text) throw new Refusal(`${label}不能为空`);
  if (text.length > maxChars) throw new Refusal(`${label}过长`);
  return text;
}
