import { integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';

/** The steps by which the agent's database got its present form. */
export const AgentSchemaMigration = sqliteTable(
  'agent_schema_migrations',
  {
    ...baseColumns,
    /** The number of the step, from 1. */
    version: integer('version').notNull(),
    name: text('name').notNull().default(''),
    /** The digest of the step's definition. */
    checksum: text('checksum').notNull().default(''),
    /** An ISO 8601 time in UTC. */
    appliedAt: text('applied_at').notNull().default(''),
    appVersion: text('app_version').notNull().default(''),
  },
  (table) => [uniqueIndex('agent_schema_migrations_version').on(table.version)],
);
