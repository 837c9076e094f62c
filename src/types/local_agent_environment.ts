import type { AgentCapability } from '../rules/agent_capabilities';
import type { LocalAgentContextCode } from '../rules/local_agent_codes';
import type { AgentLocalResourceRef } from './agent_resource';
import type { LocalExecutionSnapshot } from './local_agent_session';

/** A shell of this machine, or a WSL distribution, in which the agent could work. */
export interface LocalAgentEnvironment
  extends Pick<
    LocalExecutionSnapshot,
    'environmentKind' | 'platform' | 'pathStyle' | 'distribution' | 'shellFamily'
  > {
  ref: AgentLocalResourceRef;
  label: string;
  /** The platform of the machine itself: for WSL, that is Windows. */
  hostPlatform: LocalExecutionSnapshot['platform'];
  availability: 'ready' | 'unavailable';
  /** Null when the environment is ready. */
  unavailableCode: LocalAgentContextCode | null;
  /** What was tried there successfully since the program started; empty when the environment isn't ready. */
  capabilities: AgentCapability[];
}

export interface LocalAgentEnvironmentCatalog {
  deviceId: string;
  /** Null when no environment is ready. */
  defaultEnvironmentId: string | null;
  environments: LocalAgentEnvironment[];
}
