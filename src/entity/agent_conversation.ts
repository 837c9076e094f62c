import { sql } from 'drizzle-orm';
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import type { AgentEventType } from '../rules/agent_events';
import type { AgentRunState, AgentRunStatus } from '../rules/agent_run_states';
import type { AgentPermissionMode } from '../rules/permission_modes';
import { baseColumns } from './base';
import { encryptedText } from './encrypted';

/** Conversations with the agent. Each groups the runs that continue one another. */
export const AgentConversation = sqliteTable('agent_conversations', {
  ...baseColumns,
  title: encryptedText('title').notNull().default(''),
  /** The AI provider and the model of the latest run. */
  profileId: text('profile_id').notNull().default(''),
  modelId: text('model_id').notNull().default(''),
  /** 1 or 0, like `archived`. */
  pinned: integer('pinned').notNull().default(0),
  /** 1 for a conversation that can be read, but not continued. */
  archived: integer('archived').notNull().default(0),
  /** The latest run that hasn't been deleted. */
  lastRunId: text('last_run_id').notNull().default(''),
  /**
   * When the latest run was started, even if it was deleted since. It is a local time, like `createdTime`.
   */
  lastMessageAt: text('last_message_at').notNull().default(''),
});

/** Runs: each is one task for the agent, and how far it got. */
export const AgentRun = sqliteTable(
  'agent_runs',
  {
    ...baseColumns,
    /** Empty only in rows from earlier versions, which had no conversations. */
    conversationId: text('conversation_id').notNull().default(''),
    /** The run that this one continues, and the one that it repeats. */
    parentRunId: text('parent_run_id').notNull().default(''),
    retryOfRunId: text('retry_of_run_id').notNull().default(''),
    /** The saved host, if the run is bound to exactly one. */
    terminalId: text('terminal_id').notNull().default(''),
    /** Resource references as JSON lists: those that were asked for, and those that the run can act on. */
    requestedRefs: text('requested_refs').notNull().default('[]'),
    boundTargets: text('bound_targets').notNull().default('[]'),
    /**
     * The machine that each bound target led to when the run began, as `class/place` writes it; empty for
     * this machine. A JSON list.
     */
    boundMachines: text('bound_machines').notNull().default('[]'),
    /**
     * The name that each bound target had when the run began. A JSON list, empty in runs of earlier versions.
     */
    boundNames: text('bound_names').notNull().default('[]'),
    /** A JSON list. */
    platformCapabilities: text('platform_capabilities').notNull().default('[]'),
    /**
     * The keys of the machines that may learn the secrets read in the conversation so far, as a JSON list;
     * empty when none were read.
     */
    exposedTo: text('exposed_to').notNull().default(''),
    /** 1 if the model is told memories, which can hold what was read on a machine in another conversation. */
    isReminded: integer('is_reminded').notNull().default(0),
    permissionMode: text('permission_mode').$type<AgentPermissionMode>().notNull().default('confirm'),
    /**
     * For a run on this machine, its environments and their sessions as JSON lists; null for every other run.
     */
    localExecutions: text('local_executions'),
    localSessionStates: text('local_session_states'),
    task: encryptedText('task').notNull().default(''),
    profileId: text('profile_id').notNull().default(''),
    modelId: text('model_id').notNull().default(''),
    status: text('status').$type<AgentRunStatus>().notNull().default('created'),
    state: text('state').$type<AgentRunState>().notNull().default('created'),
    /** The run's checkpoint as JSON; empty once the run has ended. */
    checkpoint: encryptedText('checkpoint').notNull().default(''),
    result: encryptedText('result').notNull().default(''),
    error: encryptedText('error').notNull().default(''),
    /** The number of model calls so far. */
    iterations: integer('iterations').notNull().default(0),
    maxIterations: integer('max_iterations').notNull().default(32),
    totalTokens: integer('total_tokens').notNull().default(0),
    /** An ISO 8601 time in UTC, like `finishedAt`. */
    startedAt: text('started_at').notNull().default(''),
    finishedAt: text('finished_at').notNull().default(''),
  },
  (table) => [
    index('agent_runs_created').on(table.createdTime),
    // When runs are deleted, these indexes find the runs that continue or repeat them.
    index('agent_runs_parent').on(table.parentRunId),
    index('agent_runs_retry').on(table.retryOfRunId),
  ],
);

/**
 * Selects the few events about commands, which are looked for in all runs at each start. SQLite uses the
 * index below only if a query has exactly this condition.
 */
export const IS_OF_COMMAND = sql`type IN ('command_begun', 'command_left', 'command_over')`;

/** The events of each run, in order and without gaps. */
export const AgentRunEvent = sqliteTable(
  'agent_run_events',
  {
    ...baseColumns,
    runId: text('run_id').notNull(),
    /** The number of the event within its run, from 1. */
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
    // Old events are looked for among those of all runs.
    index('agent_run_events_created').on(table.createdTime),
    index('agent_run_events_commands').on(table.runId, table.type).where(IS_OF_COMMAND),
  ],
);
