/** Checks a memory and brings it into the form in which it is stored. */

import { sha256 } from '../../../../common/digest';
import type { AgentMemory } from '../../../../entity/agent_memory';
import {
  type AgentMemoryKind,
  type AgentMemoryScope,
  MAX_MEMORY_CONTENT_CHARS,
  MAX_MEMORY_TAG_CHARS,
  MAX_MEMORY_TAGS,
  MEMORY_KINDS,
  MEMORY_SCOPES,
} from '../../../../rules/agent_memories';
import { redactStoredText } from '../../policy/stored_redaction';
import { AgentRefusal } from '../../refusal';
import { normalizeText } from './terms';

const MAX_SOURCE_CHARS = 64;

/** A memory as it comes from the page, where nothing is sure. */
export interface AgentMemoryInput {
  kind?: unknown;
  scope?: unknown;
  terminalId?: unknown;
  content?: unknown;
  tags?: unknown;
  sourceRunId?: unknown;
  source?: unknown;
  confidence?: unknown;
  expiresAt?: unknown;
}

/**
 * `save` in rows.ts puts the `id` to these fields.
 */
type MemoryFields = Omit<typeof AgentMemory.$inferSelect, 'id' | 'createdTime' | 'updatedTime'>;

/**
 * Throws an `AgentRefusal` at the first field that is wrong, so a caller gets all fields or none.
 * The status is worked out from the expiry alone, whatever status the input may carry.
 */
export function normalizeMemory(input: AgentMemoryInput): MemoryFields {
  const kind = requireKind(input.kind);
  const scope = requireScope(input.scope ?? 'global');
  // A global memory loses its terminal here. Otherwise the same words would get another
  // fingerprint for each terminal they came from.
  const terminalId = scope === 'terminal' ? normalizeText(input.terminalId) : '';
  if (scope === 'terminal' && !terminalId)
    throw new AgentRefusal('AGENT_INVALID_INPUT', '终端范围的 Agent 记忆必须指定终端');
  // Secrets go before the length is checked and the fingerprint is made, so both belong to the
  // text that is stored.
  const content = redactStoredText(normalizeText(input.content));
  if (!content) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆内容不能为空');
  if (content.length > MAX_MEMORY_CONTENT_CHARS)
    throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆内容过长');
  const tags = JSON.stringify(normalizeAgentMemoryTags(input.tags));
  const source = normalizeText(input.source) || 'manual';
  if (source.length > MAX_SOURCE_CHARS) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆来源过长');
  const confidence = input.confidence === undefined ? 1 : Number(input.confidence);
  // Written as a negation so that NaN is refused too: 'high' becomes NaN, for which both
  // comparisons are false.
  if (!(confidence >= 0 && confidence <= 1))
    throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆置信度必须在 0 到 1 之间');
  const expiresAt = expiryOf(input.expiresAt);
  return {
    kind,
    scope,
    terminalId,
    content,
    tags,
    sourceRunId: normalizeText(input.sourceRunId),
    source,
    confidence,
    expiresAt,
    status: expiresAt && expiresAt <= new Date().toISOString() ? 'expired' : 'active',
    fingerprint: hashAgentMemory(scope, terminalId, kind, content),
  };
}

export function normalizeAgentMemoryTags(value: unknown): string[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆标签必须是数组');
  const tags = new Map<string, string>();
  for (const tag of value) {
    if (typeof tag !== 'string') throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆标签必须是字符串');
    const text = redactStoredText(normalizeText(tag));
    if (text.length > MAX_MEMORY_TAG_CHARS)
      throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆标签过长');
    const key = text.toLowerCase();
    // Tags that differ only in capitals are one, and the first spelling stays: 'Nginx', 'nginx',
    // 'db' give 'Nginx', 'db'.
    if (text && !tags.has(key)) tags.set(key, text);
    // Counts what is kept, so empty and repeated tags don't use up the limit.
    if (tags.size > MAX_MEMORY_TAGS) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆标签数量过多');
  }
  return [...tags.values()];
}

/** A digest that is the same for memories that say the same, whatever their capitals, spaces and secrets. */
export function hashAgentMemory(
  scope: AgentMemoryScope,
  terminalId: string,
  kind: AgentMemoryKind,
  content: string,
): string {
  // 'Disk  FULL' and 'disk full' both become 'disk full'. No line break is left either, so the
  // content can't pass for one of the parts joined below.
  const said = normalizeText(content).replace(/\s+/g, ' ').toLowerCase();
  // Tags, source, confidence and expiry are left out, so memories that differ only in these count
  // as the same.
  return sha256([scope, terminalId, kind, said].join('\n'));
}

export function requireKind(value: unknown): AgentMemoryKind {
  return oneOf(MEMORY_KINDS, value, 'Agent 记忆类型不合法');
}

export function requireScope(value: unknown): AgentMemoryScope {
  return oneOf(MEMORY_SCOPES, value, 'Agent 记忆范围不合法');
}

/**
 * Compares without converting, so the text '1' would not match the number 1.
 */
export function oneOf<T>(allowed: readonly T[], value: unknown, refusal: string): T {
  const found = allowed.find((one) => one === value);
  if (found === undefined) throw new AgentRefusal('AGENT_INVALID_INPUT', refusal);
  return found;
}

/**
 * Empty means that the memory doesn't expire. All else becomes UTC in one fixed form, as expiry
 * times are compared as text: '2030-01-31' becomes '2030-01-31T00:00:00.000Z'.
 */
function expiryOf(value: unknown): string {
  const text = normalizeText(value);
  if (!text) return '';
  const time = Date.parse(text);
  if (Number.isNaN(time)) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆过期时间不合法');
  return new Date(time).toISOString();
}
