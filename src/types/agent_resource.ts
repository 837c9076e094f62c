import type { AgentCapability } from '../rules/agent_capabilities';

export const AGENT_RESOURCE_KINDS = ['terminal', 'ftp', 'database', 'local'] as const;
export type AgentResourceKind = (typeof AGENT_RESOURCE_KINDS)[number];

/** A saved host ("terminal") or FTP connection. "database" is reserved: no run can have one yet. */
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

/** What a run may act on. Stored as text and compared as such, so its members keep this order. */
export type AgentResourceRef = AgentRemoteResourceRef | AgentLocalResourceRef;

/** Where a saved connection led when a run was given it. */
export interface AgentMachine {
  /** With the user who logged in there, as in "deploy@10.0.0.5:22". */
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

/** What a resource of a run can do, fixed when the run starts: never read again while it goes on. */
export interface BoundAgentResourceSnapshot {
  ref: AgentResourceRef;
  /** What the person called it when the run began. */
  label?: string;
  capabilities: AgentCapability[];
  /** Where a saved connection leads and who logs in there, see `class/place`. */
  machine?: string;
  /** Of saved hosts only. */
  executionProfile?: TerminalExecutionProfile;
  providerId: string;
  /** Asked in this order for an operation. */
  executorIds: string[];
  /** Of local environments only, and so is its code, which is null when it is ready. */
  availability?: 'ready' | 'unavailable';
  unavailableCode?: string | null;
}

/** A resource as the person is offered it. */
export type AvailableAgentResource = AgentResourceRef &
  Omit<BoundAgentResourceSnapshot, 'ref' | 'machine' | 'providerId' | 'executorIds'> & { label: string };
