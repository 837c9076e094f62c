/** Reads the outputs of programs that tell about a system. Each is wholly right, or refused. */
import { isPlainRecord } from '../../../../rules/records';
import { parseJson } from '../../../parse_json';
import { LocalAgentContextError } from '../../policy/local_errors';

export const MAX_OUTPUT_BYTES = 1024 * 1024;
/** Most rows of an output. Reading more would hold up the program. */
const MAX_ROWS = 10_000;

export const malformed = () => new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');

export function linesOf(text: string): string[] {
  requireOutputSize(text);
  return requireRowCount(text.split('\n').filter((line) => line.trim() !== ''));
}

/** The items that a script for Windows has printed. */
export function itemsOf(text: string): Record<string, unknown>[] {
  requireOutputSize(text);
  const output = parseJson(text);
  if (!isPlainRecord(output) || !Array.isArray(output.items)) throw malformed();
  return requireRowCount(output.items).map((item) => {
    if (!isPlainRecord(item)) throw malformed();
    return item;
  });
}

export function requireOutputSize(text: string): void {
  if (Buffer.byteLength(text) > MAX_OUTPUT_BYTES) throw tooLong();
}

export function requireRowCount<T>(rows: T[]): T[] {
  if (rows.length > MAX_ROWS) throw tooLong();
  return rows;
}

/** Some systems write numbers as text. */
export function requireCount(value: unknown): number {
  const count = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value;
  if (!Number.isSafeInteger(count) || Number(count) < 0) throw malformed();
  return Number(count);
}

const tooLong = () => new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
