import { sql } from 'drizzle-orm';
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { AgentEventType } from '../rules/agent_events';
import type { AgentRunState, AgentRunStatus } from '../rules/agent_run_states';
import type { AgentPermissionMode } from '../rules/permission_modes';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** The runs of one thread of work. */
export const AgentConversation = sqliteTable('agent_conversations', {
  ...baseColumns,
  title: encryptedText('title').notNull().default(''),
  /** The AI provider and the model of the latest run. */
  profileId: text('profile_id').notNull().default(''),
  modelId: text('model_id').notNull().default(''),
  /** 1 or 0, like `archived`. */
  pinned: integer('pinned').notNull().default(0),
  /** It can be read, but not continued. */
  archived: integer('archived').notNull().default(0),
  /** The latest run that is still there. */
  lastRunId: text('last_run_id').notNull().default(''),
  /** When the latest run was started, deleted ones included; local time, as `createdTime`. */
  lastMessageAt: text('last_message_at').notNull().default(''),
});

/** One task that the agent was given, and how far it got. */
export const AgentRun = sqliteTable(
  'agent_runs',
  {
    ...baseColumns,
    /** Empty only in rows from before there were conversations. */
    conversationId: text('conversation_id').notNull().default(''),
    /** The run that this one continues, and the one that it repeats. */
    parentRunId: text('parent_run_id').notNull().default(''),
    retryOfRunId: text('retry_of_run_id').notNull().default(''),
    /** The saved host, where the run is bound to exactly one. */
    terminalId: text('terminal_id').notNull().default(''),
    /** Resource references as JSON lists: what was asked for, and what the run may act on. */
    requestedRefs: text('requested_refs').notNull().default('[]'),
    boundTargets: text('bound_targets').notNull().default('[]'),
    /** Where each of them led when the run began, see `class/place`; empty for this machine. A JSON list. */
    boundMachines: text('bound_machines').notNull().default('[]'),
    /** And what the person called it. A JSON list, empty in runs of earlier versions. */
    boundNames: text('bound_names').notNull().default('[]'),
    /** A JSON list. */
    platformCapabilities: text('platform_capabilities').notNull().default('[]'),
    /** Who may know the secrets that were read in the conversation so far; a JSON list of keys, empty without any. */
    exposedTo: text('exposed_to').notNull().default(''),
    permissionMode: text('permission_mode').$type<AgentPermissionMode>().notNull().default('confirm'),
    /** JSON lists of a run on this machine, null for every other: its environments and their sessions. */
    localExecutions: text('local_executions'),
    localSessionStates: text('local_session_states'),
    task: encryptedText('task').notNull().default(''),
    profileId: text('profile_id').notNull().default(''),
    modelId: text('model_id').notNull().default(''),
    status: text('status').$type<AgentRunStatus>().notNull().default('created'),
    state: text('state').$type<AgentRunState>().notNull().default('created'),
    /** JSON; empty once the run has ended. */
    checkpoint: encryptedText('checkpoint').notNull().default(''),
    result: encryptedText('result').notNull().default(''),
    error: encryptedText('error').notNull().default(''),
    /** Calls of the model so far. */
    iterations: integer('iterations').notNull().default(0),
    maxIterations: integer('max_iterations').notNull().default(32),
    totalTokens: integer('total_tokens').notNull().default(0),
    /** ISO 8601, UTC, like `finishedAt`. */
    startedAt: text('started_at').notNull().default(''),
    finishedAt: text('finished_at').notNull().default(''),
  },
  (table) => [
    index('agent_runs_created').on(table.createdTime),
    // Deleting runs asks who continues or repeats them.
    index('agent_runs_parent').on(table.parentRunId),
    index('agent_runs_retry').on(table.retryOfRunId),
  ],
);

/** The few events that are looked for in all runs at each start. An index serves a query that says the same to the letter. */
export const IS_OF_COMMAND = sql`type IN ('command_begun', 'command_left', 'command_over')`;

/** What happened in a run, in order and without gaps. */
export const AgentRunEvent = sqliteTable(
  'agent_run_events',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    /** Counts from 1 within the run. */
    sequence: integer('sequence').notNull().default(0),
    type: text('type').$type<AgentEventType>().notNull().default('state_changed'),
    state: text('state')
      .$type<AgentRunState>()
      .notNull()
      .default('' as AgentRunState),
    /** JSON. */
    payload: encryptedText('payload').notNull().default(''),
  },
  (table) => [
    uniqueIndex('agent_run_events_sequence').on(table.runId, table.sequence),
    // Old events are looked for among all.
    index('agent_run_events_created').on(table.createdTime),
    index('agent_run_events_commands').on(table.runId, table.type).where(IS_OF_COMMAND),
  ],
);
