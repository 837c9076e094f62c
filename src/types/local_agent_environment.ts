import type { AgentCapability } from '../rules/agent_capabilities';
import type { LocalAgentContextCode } from '../rules/local_agent_codes';
import type { AgentLocalResourceRef } from './agent_resource';
import type { LocalExecutionSnapshot } from './local_agent_session';

/** A shell of this machine, or a WSL distribution, that the agent could work in. */
export interface LocalAgentEnvironment
  extends Pick<
    LocalExecutionSnapshot,
    'environmentKind' | 'platform' | 'pathStyle' | 'distribution' | 'shellFamily'
  > {
  ref: AgentLocalResourceRef;
  label: string;
  /** Of the machine itself, which WSL runs on. */
  hostPlatform: LocalExecutionSnapshot['platform'];
  availability: 'ready' | 'unavailable';
  /** Null when it is ready. */
  unavailableCode: LocalAgentContextCode | null;
  /** What was tried with success since the program started; none when it isn't ready. */
  capabilities: AgentCapability[];
}

export interface LocalAgentEnvironmentCatalog {
  deviceId: string;
  /** Null when none is ready. */
  defaultEnvironmentId: string | null;
  environments: LocalAgentEnvironment[];
}
