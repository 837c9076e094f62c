import { index, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** What the agent remembers from one conversation to the next. */
export const AgentMemory = sqliteTable(
  'agent_memories',
  {
    ...baseColumns,
    kind: text('kind').$type<'episodic' | 'semantic' | 'preference'>().notNull().default('episodic'),
    scope: text('scope').$type<'global' | 'terminal'>().notNull().default('global'),
    /** The saved host that it is about; empty for a global one. */
    terminalId: text('terminal_id').notNull().default(''),
    content: text('content').notNull().default(''),
    /** A JSON list. */
    tags: text('tags').notNull().default('[]'),
    sourceRunId: text('source_run_id').notNull().default(''),
    source: text('source').notNull().default('manual'),
    /** From 0 to 1. */
    confidence: real('confidence').notNull().default(1),
    /** ISO 8601, UTC; empty when it never expires. */
    expiresAt: text('expires_at').notNull().default(''),
    status: text('status').$type<'active' | 'expired' | 'deleted'>().notNull().default('active'),
    /** The same for memories that say the same. */
    fingerprint: text('fingerprint').notNull().default(''),
  },
  (table) => [
    uniqueIndex('agent_memories_fingerprint').on(table.fingerprint),
    index('agent_memories_place').on(table.status, table.scope, table.terminalId),
  ],
);
