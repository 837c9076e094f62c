/** The sources of the resources that a run can be given. */
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { agentResourceRefKey } from '../policy/resource_refs';
import { type AgentExecutionAdapterRegistry, createCurrentAgentExecutionAdapterRegistry } from './adapters';
import { type LocalAgentCatalogueReader, LocalAgentEnvironmentResourceProvider } from './local_environments';
import { FtpAgentResourceProvider, RemoteLinuxTerminalProvider } from './saved_connections';

export interface ResolvedAgentResource extends BoundAgentResourceSnapshot {
  /** The name that people see. */
  label: string;
}

export interface AgentResourceProvider {
  /** Unique, and stored with each run, so it never changes. */
  id: string;
  listAvailable(): Promise<ResolvedAgentResource[]>;
  /** Undefined for a resource that this provider doesn't know, such as one of another kind. */
  resolve(ref: AgentResourceRef): Promise<ResolvedAgentResource | undefined>;
}

export class AgentResourceProviderRegistry {
  private readonly providers: AgentResourceProvider[] = [];

  constructor(private readonly adapters: AgentExecutionAdapterRegistry) {}

  register(provider: AgentResourceProvider): this {
    if (this.providers.some(({ id }) => id === provider.id))
      throw new Error(`Agent resource provider is already registered: ${provider.id}`);
    this.providers.push(provider);
    return this;
  }

  async listAvailable(): Promise<ResolvedAgentResource[]> {
    const lists = await Promise.all(this.providers.map((provider) => provider.listAvailable()));
    const resources = lists.flat();
    const seen = new Set<string>();
    const supported = new Set<unknown>();
    for (const resource of resources) {
      const key = agentResourceRefKey(resource.ref);
      if (seen.has(key)) throw new Error(`Agent resource provider returned duplicate resource: ${key}`);
      seen.add(key);
      // The thousands of resources of one provider share their list of capabilities, so it is checked once.
      if (supported.has(resource.capabilities)) continue;
      this.adapters.assertSupports(resource);
      supported.add(resource.capabilities);
    }
    return resources;
  }

  async resolve(ref: AgentResourceRef): Promise<ResolvedAgentResource | undefined> {
    for (const provider of this.providers) {
      const resource = await provider.resolve(ref);
      if (!resource) continue;
      this.adapters.assertSupports(resource);
      return resource;
    }
    return undefined;
  }
}

/** Includes environments of this machine only if their catalogue is given. */
export function createCurrentAgentResourceProviderRegistry(
  readLocalCatalogue?: LocalAgentCatalogueReader,
): AgentResourceProviderRegistry {
  const registry = new AgentResourceProviderRegistry(createCurrentAgentExecutionAdapterRegistry())
    .register(new RemoteLinuxTerminalProvider())
    .register(new FtpAgentResourceProvider());
  return readLocalCatalogue
    ? registry.register(new LocalAgentEnvironmentResourceProvider(readLocalCatalogue))
    : registry;
}
