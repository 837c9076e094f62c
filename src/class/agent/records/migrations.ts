import type { Database } from 'better-sqlite3';
import { getTableName } from 'drizzle-orm';
import { sha256 } from '../../../common/digest';
import { Refusal } from '../../../common/errors';
import { AgentSchemaMigration } from '../../../entity/agent_schema_migration';
import type { AppDatabase } from '../../database/open';
import { insertRow } from '../../database/rows';

/**
 * A step that brings the agent's database to its present form, as far as the upkeep of tables doesn't do it. Its
 * checksum is stored: a step that has been in use keeps every letter and the order of its members.
 */
interface Migration {
  version: number;
  name: string;
  /** The columns that the step relies on. */
  tables: Record<string, string[]>;
  statements: string[];
}

/** The version is stored with each step as well, and so never changes. */
const APP_VERSION = '3.2.0';

const MIGRATIONS: Migration[] = [
  {
    version: 1,
    name: 'agent_baseline_indexes',
    tables: {
      agent_runs: ['id', 'status', 'finished_at'],
      agent_run_events: ['id', 'run_id', 'sequence'],
      agent_tool_calls: ['id', 'run_id', 'call_id'],
      agent_artifacts: ['id', 'run_id', 'expires_at'],
      agent_approvals: ['id', 'run_id', 'tool_call_id'],
      agent_permission_grants: ['id', 'run_id', 'status'],
      agent_memories: ['id', 'status', 'scope', 'expires_at'],
    },
    statements: [
      'CREATE INDEX IF NOT EXISTS idx_agent_artifacts_expiry_run ON agent_artifacts(expires_at, run_id)',
      'CREATE INDEX IF NOT EXISTS idx_agent_memories_status_expiry ON agent_memories(status, expires_at)',
      'CREATE INDEX IF NOT EXISTS idx_agent_runs_status_finished ON agent_runs(status, finished_at)',
    ],
  },
  {
    version: 2,
    name: 'agent_file_change_audit',
    tables: {
      agent_file_changes: ['id', 'run_id', 'tool_call_id', 'terminal_id', 'path', 'backup_path', 'status'],
    },
    statements: [
      'CREATE INDEX IF NOT EXISTS idx_agent_file_changes_run_status ON agent_file_changes(run_id, status)',
      'CREATE INDEX IF NOT EXISTS idx_agent_file_changes_terminal_path ON agent_file_changes(terminal_id, path)',
    ],
  },
  {
    version: 3,
    name: 'agent_run_resource_refs',
    tables: {
      agent_runs: ['id', 'requested_refs', 'bound_targets'],
      agent_tool_calls: ['id', 'target_ref'],
      agent_approvals: ['id', 'target_ref'],
      agent_permission_grants: ['id', 'target_ref'],
    },
    statements: [],
  },
  {
    version: 4,
    name: 'agent_run_platform_capabilities',
    tables: { agent_runs: ['id', 'platform_capabilities'] },
    statements: [],
  },
  {
    version: 5,
    name: 'agent_conversations',
    tables: {
      agent_conversations: ['id', 'title', 'last_run_id', 'last_message_at'],
      agent_runs: ['id', 'conversation_id', 'parent_run_id', 'retry_of_run_id'],
    },
    statements: [
      'CREATE INDEX IF NOT EXISTS idx_agent_conversations_history ON agent_conversations(archived, pinned, last_message_at)',
      'CREATE INDEX IF NOT EXISTS idx_agent_runs_conversation_created ON agent_runs(conversation_id, created_time)',
    ],
  },
  {
    version: 6,
    name: 'agent_run_permission_mode',
    tables: { agent_runs: ['id', 'permission_mode'] },
    statements: [],
  },
  {
    version: 7,
    // Texts are encrypted from here on. An earlier program would show ciphertext, and send it to models.
    name: 'agent_encrypted_texts',
    tables: {
      agent_conversations: ['title'],
      agent_runs: ['task', 'checkpoint', 'result', 'error'],
      agent_run_events: ['payload'],
      agent_tool_calls: ['arguments', 'output', 'error'],
      agent_approvals: ['arguments'],
      agent_artifacts: ['content', 'preview'],
      agent_memories: ['content', 'tags'],
    },
    statements: [],
  },
];

export const AGENT_SCHEMA_VERSION = MIGRATIONS.length;

function migrationChecksum({ version, name, tables, statements }: Migration): string {
  return sha256(JSON.stringify({ version, name, tables, statements }));
}

/**
 * The steps that a database still needs. This only reads, and fails for a database that a later version of
 * this program has used, or another program.
 */
export function pendingMigrations(client: Database): Migration[] {
  const table = getTableName(AgentSchemaMigration);
  if (columnsOf(client, table).size === 0) return MIGRATIONS;
  const recorded = client
    .prepare<[], { version: number; name: string; checksum: string }>(
      `SELECT version, name, checksum FROM ${table} ORDER BY version`,
    )
    .all();
  for (const [index, { version, name, checksum }] of recorded.entries()) {
    if (version !== index + 1) {
      throw new Refusal(`Agent schema migration 版本不连续：期望 ${index + 1}，实际 ${version}`);
    }
    const known = MIGRATIONS[index];
    if (!known) throw new Refusal(`Agent 数据库版本 ${version} 高于当前程序支持范围`);
    if (name !== known.name || checksum !== migrationChecksum(known)) {
      throw new Refusal(`Agent schema migration ${version} 校验失败`);
    }
  }
  return MIGRATIONS.slice(recorded.length);
}

/** Carries out all of a step, or nothing of it. */
export function migrate(database: AppDatabase, migration: Migration): void {
  const { version, name, tables, statements } = migration;
  database.transaction((tx) => {
    for (const [table, columns] of Object.entries(tables)) requireColumns(database.$client, table, columns);
    for (const statement of statements) database.$client.exec(statement);
    insertRow(tx, AgentSchemaMigration, {
      id: `agent-schema-${version}`,
      version,
      name,
      checksum: migrationChecksum(migration),
      appliedAt: new Date().toISOString(),
      appVersion: APP_VERSION,
    });
  });
}

function requireColumns(client: Database, table: string, columns: string[]): void {
  const present = columnsOf(client, table);
  if (present.size === 0) throw new Refusal(`Agent 数据表不存在：${table}`);
  const missing = columns.find((column) => !present.has(column));
  if (missing) throw new Refusal(`Agent 数据表 ${table} 缺少字段：${missing}`);
}

function columnsOf(client: Database, table: string): Set<string> {
  return new Set((client.pragma(`table_info(${table})`) as { name: string }[]).map(({ name }) => name));
}
