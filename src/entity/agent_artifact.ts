import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Long results and texts, which a model is shown in parts. */
export const AgentArtifact = sqliteTable(
  'agent_artifacts',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    toolCallId: text('tool_call_id').notNull().default(''),
    type: text('type').notNull().default('tool_result'),
    content: encryptedText('content').notNull().default(''),
    /** Its first and last part. */
    preview: encryptedText('preview').notNull().default(''),
    /** In UTF-8, while `contentChars` counts as JavaScript does. */
    sizeBytes: integer('size_bytes').notNull().default(0),
    contentChars: integer('content_chars').notNull().default(0),
    sha256: text('sha256').notNull().default(''),
    mimeType: text('mime_type').notNull().default('application/json'),
    encoding: text('encoding').notNull().default('utf8'),
    /** ISO 8601, UTC. */
    expiresAt: text('expires_at').notNull().default(''),
  },
  (table) => [index('agent_artifacts_call').on(table.runId, table.toolCallId)],
);
