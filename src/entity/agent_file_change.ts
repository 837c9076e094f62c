import { sqliteTable, text } from 'drizzle-orm/sqlite-core';
import type { AgentFileChangeStatus } from '../types/agent_file_change';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Files that the agent has changed. Each change is noted before it is made, so that it can be undone. */
export const AgentFileChange = sqliteTable('agent_file_changes', {
  ...baseColumns,
  runId: text('run_id').notNull(),
  toolCallId: text('tool_call_id').notNull().default(''),
  /**
   * The id of the saved host. It is empty for a file on this machine or an FTP server, which `targetRef`
   * names as JSON.
   */
  terminalId: text('terminal_id').notNull(),
  targetRef: text('target_ref'),
  /**
   * The machine that the host led to then, as `class/place` writes it; empty in records of earlier versions.
   */
  place: text('place').notNull().default(''),
  path: text('path').notNull(),
  /**
   * The copy of a server's file from before the change. For files on this machine, only records of earlier
   * versions have one.
   */
  backupPath: text('backup_path').notNull(),
  /** Digests of the file before the change: as the agent had read it, and as it was found. */
  expectedSha256: text('expected_sha256').notNull(),
  originalSha256: text('original_sha256').notNull().default(''),
  appliedSha256: text('applied_sha256').notNull().default(''),
  validator: text('validator').$type<'none' | 'nginx' | 'apache' | 'sshd'>().notNull().default('none'),
  /**
   * The old bytes in Base64, for files without a copy in `backupPath`. Beside such a file, a web server could
   * deliver a copy to anybody.
   */
  oldContent: encryptedText('old_content').notNull().default(''),
  /** Identifies a file on this machine, as JSON without its content; empty for other machines. */
  localMetadata: text('local_metadata').notNull().default(''),
  status: text('status').$type<AgentFileChangeStatus>().notNull().default('preparing'),
  error: text('error').notNull().default(''),
  /** An ISO 8601 time in UTC, like `rolledBackAt`. */
  appliedAt: text('applied_at').notNull().default(''),
  /** The run and the call that last tried to undo the change. */
  rollbackRunId: text('rollback_run_id').notNull().default(''),
  rollbackToolCallId: text('rollback_tool_call_id').notNull().default(''),
  rolledBackAt: text('rolled_back_at').notNull().default(''),
});
