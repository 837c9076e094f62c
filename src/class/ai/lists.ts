/** Reads lists of texts, as columns and people write them. */
import { parseJson } from '../parse_json';

/** Reads a list, its JSON text, or names between commas. Any other JSON value is an empty list. */
export function parseReasoningEfforts(value: unknown): string[] {
  return listOf(value).filter(Boolean) as string[];
}

export function parseStringArray(value: unknown): string[] {
  return listOf(value).filter((member): member is string => typeof member === 'string' && member !== '');
}

function listOf(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  if (typeof value !== 'string') return [];
  const parsed = parseJson(value);
  if (parsed === undefined) return value.split(',').map((piece) => piece.trim());
  return Array.isArray(parsed) ? parsed : [];
}

const PREFERRED_EFFORTS = ['medium', 'high', 'max', 'low', 'minimal', 'none', 'auto'];

/** Chooses how hard a model is asked to think; empty if it can't be told. */
export function selectReasoningEffort(value: unknown): string {
  const efforts = parseReasoningEfforts(value);
  return PREFERRED_EFFORTS.find((effort) => efforts.includes(effort)) ?? efforts[0] ?? '';
}
