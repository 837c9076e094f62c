import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** The steps that have brought the agent's database to its present form. */
export const AgentSchemaMigration = sqliteTable(
  'agent_schema_migrations',
  {
    ...baseColumns,
    /** Counts from 1. */
    version: integer('version').notNull(),
    name: text('name').notNull().default(''),
    /** Of the step's definition. */
    checksum: text('checksum').notNull().default(''),
    /** ISO 8601, UTC. */
    appliedAt: text('applied_at').notNull().default(''),
    appVersion: text('app_version').notNull().default(''),
  },
  (table) => [uniqueIndex('agent_schema_migrations_version').on(table.version)],
);
