import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { AgentGrantScope, AgentToolRisk } from '../rules/agent_permissions';
import type { AgentApprovalStatus, AgentGrantStatus, AgentToolCallStatus } from '../types/agent_tool_call';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Each tool call that a model asked for. Written before the tool begins, so that none is carried out twice. */
export const AgentToolCall = sqliteTable(
  'agent_tool_calls',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    /** The model's id of the call. */
    callId: text('call_id').notNull(),
    toolName: text('tool_name').notNull(),
    toolVersion: text('tool_version').notNull().default('1.0.0'),
    /** A resource reference as JSON; empty when it acts on none. */
    targetRef: text('target_ref').notNull().default(''),
    /** JSON without secrets; of changes on this machine a summary. */
    arguments: encryptedText('arguments').notNull().default(''),
    /** Of the exact arguments, which aren't kept. */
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

/** What the person decided on a tool call that had to wait. */
export const AgentApproval = sqliteTable(
  'agent_approvals',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    /** The model's id of the call, not that of its row. */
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
    /** ISO 8601, UTC. */
    decidedAt: text('decided_at').notNull().default(''),
  },
  (table) => [uniqueIndex('agent_approvals_call').on(table.runId, table.toolCallId)],
);

/** What later calls of the same run may do without asking once more. */
export const AgentPermissionGrant = sqliteTable(
  'agent_permission_grants',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    terminalId: text('terminal_id').notNull().default(''),
    targetRef: text('target_ref').notNull().default(''),
    toolName: text('tool_name').notNull(),
    toolVersion: text('tool_version').notNull().default('1.0.0'),
    /** Empty where the tool is allowed whatever its arguments are, "root" where every change as root is. */
    argumentHash: text('argument_hash').notNull().default(''),
    risk: text('risk').$type<AgentToolRisk>().notNull().default('controlled'),
    scope: text('scope').$type<Exclude<AgentGrantScope, 'once'>>().notNull().default('tool_run'),
    status: text('status').$type<AgentGrantStatus>().notNull().default('active'),
    /** ISO 8601, UTC, like `revokedAt`. */
    expiresAt: text('expires_at').notNull().default(''),
    revokedAt: text('revoked_at').notNull().default(''),
  },
  (table) => [
    index('agent_permission_grants_tool').on(table.runId, table.terminalId, table.toolName, table.status),
  ],
);
