import { AGENT_CONTRACT_VERSION } from '../types/agent_contract';
import { AGENT_ERROR_CODES } from './agent_error_codes';
import { AGENT_EVENT_TYPES } from './agent_events';
import { AGENT_GRANT_SCOPES, AGENT_TOOL_RISKS } from './agent_permissions';
import { AGENT_STATES, AGENT_TERMINAL_STATUSES } from './agent_run_states';
import { AGENT_PERMISSION_MODES } from './permission_modes';

export const AGENT_LIMITS = {
  /** In UTF-16 code units, the length of a JavaScript string. The same holds for `artifactPageChars`. */
  taskChars: 20_000,
  /** The most calls of the model in one run. */
  maxIterations: 32,
  eventPageSize: 1000,
  artifactPageChars: 16_000,
} as const;

/**
 * The first thing that the page reads of the agent: whether it can work with this version, and within which
 * limits.
 */
export const AGENT_CONTRACT = {
  contractVersion: AGENT_CONTRACT_VERSION,
  /** The version of the records about work on this machine. */
  localExecutionSchemaVersion: 1,
  eventChannel: 'agent',
  states: AGENT_STATES,
  terminalStatuses: AGENT_TERMINAL_STATUSES,
  eventTypes: AGENT_EVENT_TYPES,
  errorCodes: AGENT_ERROR_CODES,
  grantScopes: AGENT_GRANT_SCOPES,
  toolRisks: AGENT_TOOL_RISKS,
  permissionModes: AGENT_PERMISSION_MODES,
  defaultPermissionMode: 'confirm',
  capabilities: {
    planning: true,
    parallelReadTools: true,
    approvalResume: true,
    review: true,
    incrementalEvents: true,
    snapshot: true,
    artifacts: true,
    memory: true,
    conversations: true,
    resourceRefs: true,
    multiResourceTargets: true,
    generalMultiAgentDag: false,
  },
  limits: AGENT_LIMITS,
} as const;
