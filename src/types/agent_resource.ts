import type { AgentCapability } from '../rules/agent_capabilities';

export const AGENT_RESOURCE_KINDS = ['terminal', 'ftp', 'database', 'local'] as const;
export type AgentResourceKind = (typeof AGENT_RESOURCE_KINDS)[number];

/** A saved host ("terminal") or a saved FTP connection. "database" is reserved: no run can use one yet. */
export interface AgentRemoteResourceRef {
  kind: Exclude<AgentResourceKind, 'local'>;
  connectionId: string;
}

/** An environment of this machine: one of its shells, or a WSL distribution. */
export interface AgentLocalResourceRef {
  kind: 'local';
  deviceId: string;
  environmentId: string;
}

/**
 * Something that a run may act on. It is stored as text, and these texts are compared, so the members must
 * keep this order.
 */
export type AgentResourceRef = AgentRemoteResourceRef | AgentLocalResourceRef;

/** The machine that a saved connection led to when the run began. */
export interface AgentMachine {
  /** The user and the address, such as "deploy@10.0.0.5:22". */
  login: string;
  /** The address of the proxy or jump host; empty where there was none. */
  way: string;
}

/** How commands reach a resource. */
export interface TerminalExecutionProfile {
  location: 'remote' | 'local';
  transport: 'ssh' | 'local_process';
  platform: 'linux' | 'macos' | 'windows';
  shell: 'posix' | 'powershell' | 'cmd';
  pathStyle: 'posix' | 'windows';
}

/**
 * What a resource can do in a run. This is fixed when the run starts, and isn't read again while it goes on.
 */
export interface BoundAgentResourceSnapshot {
  ref: AgentResourceRef;
  /** The name that the person had given it when the run began. */
  label?: string;
  capabilities: AgentCapability[];
  /**
   * The machine that a saved connection leads to and the user who logs in there, as `class/place` writes
   * them.
   */
  machine?: string;
  /** Only saved hosts have one. */
  executionProfile?: TerminalExecutionProfile;
  providerId: string;
  /** The executors that can carry out an operation, in the order in which they are tried. */
  executorIds: string[];
  /**
   * This and the code below are set only for environments of this machine. The code is null for one that is
   * ready.
   */
  availability?: 'ready' | 'unavailable';
  unavailableCode?: string | null;
}

/** A resource that the person can choose for a task. */
export type AvailableAgentResource = AgentResourceRef &
  Omit<BoundAgentResourceSnapshot, 'ref' | 'machine' | 'providerId' | 'executorIds'> & { label: string };
