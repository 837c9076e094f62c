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
    /** The saved host that it is about; empty for a global one. */
    terminalId: text('terminal_id').notNull().default(''),
    content: encryptedText('content').notNull().default(''),
    /** A JSON list. */
    tags: encryptedText('tags').notNull().default('[]'),
    sourceRunId: text('source_run_id').notNull().default(''),
    source: text('source').notNull().default('manual'),
    /** From 0 to 1. */
    confidence: real('confidence').notNull().default(1),
    /** ISO 8601, UTC; empty when it never expires. */
    expiresAt: text('expires_at').notNull().default(''),
    status: text('status').$type<AgentMemoryStatus>().notNull().default('active'),
    /** The same for memories that say the same. */
    fingerprint: text('fingerprint').notNull().default(''),
  },
  (table) => [
    uniqueIndex('agent_memories_fingerprint').on(table.fingerprint),
    // The newest of a place are looked for without reading any text.
    index('agent_memories_newest').on(table.status, table.scope, table.terminalId, table.updatedTime),
    // Deleting runs asks what came from them.
    index('agent_memories_source_run').on(table.sourceRunId),
  ],
);
