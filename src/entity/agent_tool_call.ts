import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { AgentGrantScope, AgentToolRisk } from '../rules/agent_permissions';
import type { AgentApprovalStatus, AgentGrantStatus, AgentToolCallStatus } from '../types/agent_tool_call';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/**
 * Calls of tools that a model has asked for. Each is written down before the tool begins, so that none is
 * carried out twice.
 */
export const AgentToolCall = sqliteTable(
  'agent_tool_calls',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    /** The model's id for the call. */
    callId: text('call_id').notNull(),
    toolName: text('tool_name').notNull(),
    toolVersion: text('tool_version').notNull().default('1.0.0'),
    /** A resource reference as JSON; empty when the call acts on no resource. */
    targetRef: text('target_ref').notNull().default(''),
    /** The arguments as JSON, without secrets. For changes on this machine this is only a summary. */
    arguments: encryptedText('arguments').notNull().default(''),
    /** The digest of the exact arguments, which aren't stored themselves. */
    argumentHash: text('argument_hash').notNull().default(''),
    risk: text('risk').$type<AgentToolRisk>().notNull().default('read'),
    status: text('status').$type<AgentToolCallStatus>().notNull().default('pending'),
    approval: text('approval')
      .$type<AgentApprovalStatus | 'not_required'>()
      .notNull()
      .default('not_required'),
    /** JSON. */
    output: encryptedText('output').notNull().default(''),
    error: encryptedText('error').notNull().default(''),
    durationMs: integer('duration_ms').notNull().default(0),
  },
  (table) => [uniqueIndex('agent_tool_calls_call').on(table.runId, table.callId)],
);

/** The person's decisions on calls that had to wait for approval. */
export const AgentApproval = sqliteTable(
  'agent_approvals',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    /** The model's id for the call, not the id of its row. */
    toolCallId: text('tool_call_id').notNull(),
    terminalId: text('terminal_id').notNull().default(''),
    targetRef: text('target_ref').notNull().default(''),
    toolName: text('tool_name').notNull(),
    toolVersion: text('tool_version').notNull().default('1.0.0'),
    risk: text('risk').$type<AgentToolRisk>().notNull().default('controlled'),
    arguments: encryptedText('arguments').notNull().default(''),
    argumentHash: text('argument_hash').notNull().default(''),
    status: text('status').$type<AgentApprovalStatus>().notNull().default('pending'),
    grantScope: text('grant_scope').$type<AgentGrantScope>().notNull().default('once'),
    /** An ISO 8601 time in UTC. */
    decidedAt: text('decided_at').notNull().default(''),
  },
  (table) => [uniqueIndex('agent_approvals_call').on(table.runId, table.toolCallId)],
);

/** Permissions by which later calls of the same run need no new approval. */
export const AgentPermissionGrant = sqliteTable(
  'agent_permission_grants',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    terminalId: text('terminal_id').notNull().default(''),
    targetRef: text('target_ref').notNull().default(''),
    toolName: text('tool_name').notNull(),
    toolVersion: text('tool_version').notNull().default('1.0.0'),
    /**
     * The digest of the arguments that are allowed. Empty allows the tool with any arguments, "root" allows
     * every change as root, "root reads" whatever is read as root, and "area" with a digest all changes in that
     * area.
     */
    argumentHash: text('argument_hash').notNull().default(''),
    risk: text('risk').$type<AgentToolRisk>().notNull().default('controlled'),
    scope: text('scope').$type<Exclude<AgentGrantScope, 'once'>>().notNull().default('tool_run'),
    status: text('status').$type<AgentGrantStatus>().notNull().default('active'),
    /** An ISO 8601 time in UTC, like `revokedAt`. */
    expiresAt: text('expires_at').notNull().default(''),
    revokedAt: text('revoked_at').notNull().default(''),
  },
  (table) => [
    index('agent_permission_grants_tool').on(table.runId, table.terminalId, table.toolName, table.status),
  ],
);
