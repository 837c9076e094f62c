import { sqliteTable } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/**
 * What is written for the agent and not sent yet. The id is that of the conversation. It is empty for the new
 * conversation, which the next task begins.
 */
export const AgentDraft = sqliteTable('agent_drafts', {
  ...baseColumns,
  text: encryptedText('text').notNull().default(''),
});
