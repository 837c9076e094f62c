import type { LocalAgentContextCode } from '../rules/local_agent_codes';
import type { AgentPermissionMode } from '../rules/permission_modes';
import type { AgentLocalResourceRef } from './agent_resource';

export type LocalPathStyle = 'posix' | 'windows';

/** How one run works in one environment of this machine: fixed before the run starts, and never changed. */
export interface LocalExecutionSnapshot {
  schemaVersion: 1;
  sessionId: string;
  target: AgentLocalResourceRef;
  /** Counts up whenever the environment becomes another one, by its shell for instance. */
  environmentRevision: number;
  environmentKind: 'native' | 'wsl';
  /** Where commands run: Linux in WSL. */
  platform: 'windows' | 'macos' | 'linux';
  pathStyle: LocalPathStyle;
  /** Of WSL only. */
  distribution: string | null;
  shellId: string;
  shellFamily: 'powershell' | 'cmd' | 'bash' | 'zsh' | 'sh';
  initialCwd: string;
  cwdSource: 'explicit' | 'terminal' | 'default';
  permissionMode: AgentPermissionMode;
  /** Counts up whenever the person takes back what the agent may do on this machine. */
  authorizationEpoch: number;
}

/** Where the work of one run in one environment stands. It only ever moves forward. */
export interface LocalSessionState {
  schemaVersion: 1;
  sessionId: string;
  target: AgentLocalResourceRef;
  state: 'preparing' | 'ready' | 'stopping' | 'closed';
  /** Set when it is closed, and only then. */
  outcome: 'completed' | 'failed' | 'cancelled' | 'unknown' | null;
  reasonCode: LocalAgentContextCode | null;
}

/** The folder that the work in one environment begins in. */
export type LocalDirectoryIntent =
  | { source: 'default' }
  | { source: 'explicit'; path: string }
  | { source: 'terminal'; terminalSessionId: string };

export interface LocalContextRequest {
  requestId: string;
  target: AgentLocalResourceRef;
  directory: LocalDirectoryIntent;
}

/** An environment that was tried for a task, and what will hold there. */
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
  /** Of the terminal that the folder was taken from; null for any other source. */
  terminalSessionId: string | null;
  /** In milliseconds since 1970. */
  expiresAt: number;
}

/** Which one of them a task begins with. */
export type LocalContextChoice = Pick<PreparedLocalContext, 'target' | 'contextId'>;
