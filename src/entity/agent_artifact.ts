import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Long results and texts of the agent's runs. A model reads them in parts. */
export const AgentArtifact = sqliteTable(
  'agent_artifacts',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    toolCallId: text('tool_call_id').notNull().default(''),
    type: text('type').notNull().default('tool_result'),
    content: encryptedText('content').notNull().default(''),
    /** The beginning and the end of the content. */
    preview: encryptedText('preview').notNull().default(''),
    /** The size in UTF-8. `contentChars` is the length of the JavaScript string. */
    sizeBytes: integer('size_bytes').notNull().default(0),
    contentChars: integer('content_chars').notNull().default(0),
    sha256: text('sha256').notNull().default(''),
    mimeType: text('mime_type').notNull().default('application/json'),
    encoding: text('encoding').notNull().default('utf8'),
    /** An ISO 8601 time in UTC. */
    expiresAt: text('expires_at').notNull().default(''),
  },
  (table) => [index('agent_artifacts_call').on(table.runId, table.toolCallId)],
);
