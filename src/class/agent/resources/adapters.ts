/** The ways in which resources are reached, and what each of them can do. */
import { AGENT_CAPABILITIES, type AgentCapability } from '../../../rules/agent_capabilities';
import type { AgentResourceKind, BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { agentResourceRefKey } from '../policy/resource_refs';

export interface AgentExecutionAdapter {
  /** Unique, and stored with each run, so it never changes. */
  id: string;
  resourceKinds: readonly AgentResourceKind[];
  capabilities: readonly AgentCapability[];
}

const SFTP_CAPABILITIES: readonly AgentCapability[] = [
  'file.list',
  'file.write',
  'file.rename',
  'file.chmod',
  'artifact.upload',
];

export const REMOTE_LINUX_SSH_ADAPTER: AgentExecutionAdapter = {
  id: 'remote-linux-ssh',
  resourceKinds: ['terminal'],
  capabilities: AGENT_CAPABILITIES.filter(
    (capability) => capability === 'file.write' || !SFTP_CAPABILITIES.includes(capability),
  ),
};

export const REMOTE_LINUX_SFTP_ADAPTER: AgentExecutionAdapter = {
  id: 'remote-linux-sftp',
  resourceKinds: ['terminal'],
  capabilities: SFTP_CAPABILITIES,
};

export const FTP_ADAPTER: AgentExecutionAdapter = {
  id: 'ftp',
  resourceKinds: ['ftp'],
  capabilities: [
    'resource.context',
    'file.list',
    'file.stat',
    'file.read',
    'file.search',
    'file.write',
    'file.rename',
    'file.delete',
    'artifact.upload',
  ],
};

const LOCAL_CAPABILITIES: readonly AgentCapability[] = [
  'resource.context',
  'command.exec',
  'command.lookup',
  'file.list',
  'file.stat',
  'file.read',
  'file.search',
  'file.write.atomic',
  'file.delete',
  'system.snapshot',
  'process.list',
  'network.ports',
];

export const LOCAL_NATIVE_ADAPTER: AgentExecutionAdapter = {
  id: 'local-native',
  resourceKinds: ['local'],
  capabilities: LOCAL_CAPABILITIES,
};

export const LOCAL_WSL_ADAPTER: AgentExecutionAdapter = { ...LOCAL_NATIVE_ADAPTER, id: 'local-wsl' };

export class AgentExecutionAdapterRegistry<Adapter extends AgentExecutionAdapter = AgentExecutionAdapter> {
  private readonly adapters = new Map<string, Adapter>();

  register(adapter: Adapter): this {
    const { id } = adapter;
    if (!id || this.adapters.has(id))
      throw new Error(`Agent execution adapter is already registered or has no id: ${id}`);
    this.adapters.set(id, adapter);
    return this;
  }

  find(id: string): Adapter | undefined {
    return this.adapters.get(id);
  }

  /** Fails if there is no such adapter, or it doesn't serve resources of this kind. */
  require(id: string, kind: AgentResourceKind): Adapter {
    const adapter = this.adapters.get(id);
    if (!adapter) throw new Error(`Agent execution adapter is not registered: ${id}`);
    if (!adapter.resourceKinds.includes(kind))
      throw new Error(`Agent execution adapter ${id} does not support ${kind}`);
    return adapter;
  }

  /** Fails when a resource claims what none of its adapters can do. */
  assertSupports({
    ref,
    capabilities,
    executorIds,
  }: Pick<BoundAgentResourceSnapshot, 'ref' | 'capabilities' | 'executorIds'>): void {
    const adapters = executorIds.map((id) => this.require(id, ref.kind));
    const missing = capabilities.filter(
      (one) => !adapters.some((adapter) => adapter.capabilities.includes(one)),
    );
    if (missing.length > 0) {
      const key = agentResourceRefKey(ref);
      throw new Error(`Agent resource ${key} has capabilities without an executor: ${missing.join(', ')}`);
    }
  }
}

export function createCurrentAgentExecutionAdapterRegistry(): AgentExecutionAdapterRegistry {
  return new AgentExecutionAdapterRegistry()
    .register(REMOTE_LINUX_SSH_ADAPTER)
    .register(REMOTE_LINUX_SFTP_ADAPTER)
    .register(FTP_ADAPTER)
    .register(LOCAL_NATIVE_ADAPTER)
    .register(LOCAL_WSL_ADAPTER);
}
