import { index, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { AgentMemoryKind, AgentMemoryScope, AgentMemoryStatus } from '../rules/agent_memories';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** What the agent remembers from one conversation to the next. */
export const AgentMemory = sqliteTable(
  'agent_memories',
  {
    ...baseColumns,
    kind: text('kind').$type<AgentMemoryKind>().notNull().default('episodic'),
    scope: text('scope').$type<AgentMemoryScope>().notNull().default('global'),
    /** The saved host that the memory is about; empty for a global one. */
    terminalId: text('terminal_id').notNull().default(''),
    content: encryptedText('content').notNull().default(''),
    /** A JSON list. */
    tags: encryptedText('tags').notNull().default('[]'),
    sourceRunId: text('source_run_id').notNull().default(''),
    source: text('source').notNull().default('manual'),
    /** From 0 to 1. */
    confidence: real('confidence').notNull().default(1),
    /** An ISO 8601 time in UTC; empty when the memory never expires. */
    expiresAt: text('expires_at').notNull().default(''),
    status: text('status').$type<AgentMemoryStatus>().notNull().default('active'),
    /** A digest that is equal for memories with the same text. */
    fingerprint: text('fingerprint').notNull().default(''),
  },
  (table) => [
    uniqueIndex('agent_memories_fingerprint').on(table.fingerprint),
    // Finds the newest memories about a host without reading any text.
    index('agent_memories_newest').on(table.status, table.scope, table.terminalId, table.updatedTime),
    // When runs are deleted, this index finds the memories that came from them.
    index('agent_memories_source_run').on(table.sourceRunId),
  ],
);
