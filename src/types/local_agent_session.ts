import type { LocalAgentContextCode } from '../rules/local_agent_codes';
import type { AgentPermissionMode } from '../rules/permission_modes';
import type { AgentLocalResourceRef } from './agent_resource';

export type LocalPathStyle = 'posix' | 'windows';

/**
 * How a run works in an environment of this machine. This is fixed before the run starts and never changes.
 */
export interface LocalExecutionSnapshot {
  schemaVersion: 1;
  sessionId: string;
  target: AgentLocalResourceRef;
  /** A number that grows when the environment changes, for example when it gets another shell. */
  environmentRevision: number;
  environmentKind: 'native' | 'wsl';
  /** The platform on which commands run: for WSL, that is Linux. */
  platform: 'windows' | 'macos' | 'linux';
  pathStyle: LocalPathStyle;
  /** Null for everything but WSL. */
  distribution: string | null;
  shellId: string;
  shellFamily: 'powershell' | 'cmd' | 'bash' | 'zsh' | 'sh';
  initialCwd: string;
  cwdSource: 'explicit' | 'terminal' | 'default';
  permissionMode: AgentPermissionMode;
  /** A number that grows when the person takes back the agent's permission for this machine. */
  authorizationEpoch: number;
}

/** The state of a run's work in one environment. It only ever moves forward. */
export interface LocalSessionState {
  schemaVersion: 1;
  sessionId: string;
  target: AgentLocalResourceRef;
  state: 'preparing' | 'ready' | 'stopping' | 'closed';
  /** Set only in the state "closed". */
  outcome: 'completed' | 'failed' | 'cancelled' | 'unknown' | null;
  reasonCode: LocalAgentContextCode | null;
}

/** The folder in which a task begins in an environment. */
export type LocalDirectoryIntent =
  | { source: 'default' }
  | { source: 'explicit'; path: string }
  | { source: 'terminal'; terminalSessionId: string };

export interface LocalContextRequest {
  requestId: string;
  target: AgentLocalResourceRef;
  directory: LocalDirectoryIntent;
}

/** An environment that was tested for a task, with the conditions that will hold there. */
export interface PreparedLocalContext
  extends Pick<
    LocalExecutionSnapshot,
    | 'schemaVersion'
    | 'target'
    | 'environmentRevision'
    | 'shellId'
    | 'shellFamily'
    | 'cwdSource'
    | 'permissionMode'
    | 'authorizationEpoch'
  > {
  contextId: string;
  cwd: string;
  /** The id of the terminal whose folder was taken over; null for any other source. */
  terminalSessionId: string | null;
  /** In milliseconds since 1970. */
  expiresAt: number;
}

/** Names the prepared context that a task uses for a target. */
export type LocalContextChoice = Pick<PreparedLocalContext, 'target' | 'contextId'>;
