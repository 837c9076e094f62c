import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { AgentFileChangeStatus } from '../types/agent_file_change';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Each file that the agent changed, written down before the change, so that it can be taken back. */
export const AgentFileChange = sqliteTable('agent_file_changes', {
  ...baseColumns,
  runId: text('run_id').notNull(),
  toolCallId: text('tool_call_id').notNull().default(''),
  /** The saved host; empty for a file of this machine or of an FTP server, which `targetRef` names as JSON. */
  terminalId: text('terminal_id').notNull(),
  targetRef: text('target_ref'),
  /** Where that host led then, see `class/place`; empty in records of earlier versions. */
  place: text('place').notNull().default(''),
  path: text('path').notNull(),
  /** Holds what the file of a server was before; on this machine only in records of earlier versions. */
  backupPath: text('backup_path').notNull(),
  /** Of the file before the change: as the agent had read it, and as it was found. */
  expectedSha256: text('expected_sha256').notNull(),
  originalSha256: text('original_sha256').notNull().default(''),
  appliedSha256: text('applied_sha256').notNull().default(''),
  validator: text('validator').$type<'none' | 'nginx' | 'apache' | 'sshd'>().notNull().default('none'),
  /** Of every other file, beside which a web server could deliver a copy: its bytes in Base64. */
  oldContent: encryptedText('old_content').notNull().default(''),
  /** JSON that tells which file it was, never what it held; empty for other machines. */
  localMetadata: text('local_metadata').notNull().default(''),
  status: text('status').$type<AgentFileChangeStatus>().notNull().default('preparing'),
  error: text('error').notNull().default(''),
  /** ISO 8601, UTC, like `rolledBackAt`. */
  appliedAt: text('applied_at').notNull().default(''),
  /** Who last tried to take the change back. */
  rollbackRunId: text('rollback_run_id').notNull().default(''),
  rollbackToolCallId: text('rollback_tool_call_id').notNull().default(''),
  rolledBackAt: text('rolled_back_at').notNull().default(''),
});
