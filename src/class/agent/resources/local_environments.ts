/** Gives the environments of this machine as resources. */

import { annotateLocalTerminalError } from '../../../local/diagnostics';
import { localErrorLog } from '../../../local/error_log';
import { LOCAL_AGENT_ENVIRONMENT_ERROR_CODES } from '../../../rules/local_agent_codes';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type {
  LocalAgentEnvironment,
  LocalAgentEnvironmentCatalog,
} from '../../../types/local_agent_environment';
import { LocalAgentContextError } from '../policy/local_errors';
import { agentResourceRefKey } from '../policy/resource_refs';
import { LOCAL_NATIVE_ADAPTER, LOCAL_WSL_ADAPTER } from './adapters';
import type { AgentResourceProvider, ResolvedAgentResource } from './providers';

/**
 * Called anew for each list and each `resolve`: nothing read is kept between them, so an
 * environment that has changed is seen at the next call.
 */
export type LocalAgentCatalogueReader = () => Promise<LocalAgentEnvironmentCatalog>;

/** A catalogue of environments that are known already. */
export const catalogueOf = (environments: LocalAgentEnvironment[]): LocalAgentEnvironmentCatalog => ({
  deviceId: environments[0]?.ref.deviceId ?? '',
  defaultEnvironmentId: null,
  environments,
});

/**
 * Both methods read the catalogue and turn it into resources by `describeAll`. They differ in what
 * a failed reading means: the list forgives the known reasons, while `resolve` lets the error
 * through.
 */
export class LocalAgentEnvironmentResourceProvider implements AgentResourceProvider {
  readonly id = 'local-environment';

  constructor(private readonly readCatalogue: LocalAgentCatalogueReader) {}

  async listAvailable(): Promise<ResolvedAgentResource[]> {
    // Only the reading is forgiven. An inconsistent environment is found later, in `describeAll`,
    // and still makes the whole list fail.
    const catalogue = await this.readCatalogue().catch(forgiveAbsentMachine);
    return catalogue ? this.describeAll(catalogue) : [];
  }

  /** Unlike the list, this fails if the catalogue can't be read, so that the caller learns the reason. */
  async resolve(ref: AgentResourceRef): Promise<ResolvedAgentResource | undefined> {
    // Undefined lets the registry go on to the next provider, and the catalogue isn't read for
    // hosts or FTP connections.
    if (ref.kind !== 'local') return undefined;
    const key = agentResourceRefKey(ref);
    const resources = this.describeAll(await this.readCatalogue());
    // The described refs are copies, so they are compared by key and not by identity.
    return resources.find((resource) => agentResourceRefKey(resource.ref) === key);
  }

  private describeAll({ environments }: LocalAgentEnvironmentCatalog): ResolvedAgentResource[] {
    return environments.map((environment) => {
      // One inconsistent entry rejects the whole catalogue, even if `resolve` was asked for
      // another one.
      if (!isConsistent(environment)) throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
      const { ref, label, capabilities, availability, unavailableCode } = environment;
      // The ref and the capabilities are copied, so changing a resource leaves the catalogue as it
      // was. An environment that isn't ready is still listed, with its code, but has no executor:
      // a WSL one that is ready gets the id of the WSL adapter, and otherwise an empty list.
      return {
        ref: { ...ref },
        label,
        capabilities: [...capabilities],
        providerId: this.id,
        executorIds: availability === 'ready' ? [adapterOf(environment).id] : [],
        availability,
        unavailableCode,
      };
    });
  }
}

/** Logs why this machine can't be looked at. Hosts and FTP connections are listed all the same. */
function forgiveAbsentMachine(error: unknown): undefined {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  // Any other error is thrown on, so that an unexpected failure isn't taken for a machine without
  // environments. After a known one the function ends without a value, which the list turns into
  // an empty one.
  if (!(error instanceof Error) || !LOCAL_AGENT_ENVIRONMENT_ERROR_CODES.includes(code)) throw error;
  localErrorLog.write({
    scope: 'agent-environment',
    operation: '检测 Agent 本机环境',
    code: String(code),
    summary: '本机环境检测未完成',
    error: annotateLocalTerminalError(error, { stage: 'agent-environment-discovery' }),
  });
}

/**
 * Every kind but `wsl` gets the native adapter, and its capabilities then are the limit in
 * `isConsistent`.
 */
const adapterOf = ({ environmentKind }: LocalAgentEnvironment) =>
  environmentKind === 'wsl' ? LOCAL_WSL_ADAPTER : LOCAL_NATIVE_ADAPTER;

/**
 * Whether the environment claims no more than its kind and state allow, so that nothing acts on a machine
 * that nobody has looked at.
 */
function isConsistent(environment: LocalAgentEnvironment): boolean {
  const { capabilities, availability, unavailableCode } = environment;
  // Before an environment is ready it may claim nothing at all; a single capability makes it
  // inconsistent.
  if (availability !== 'ready') return capabilities.length === 0;
  const { capabilities: known } = adapterOf(environment);
  // A ready environment has no code of unavailability and at least one capability, and its adapter
  // knows all of them. If the adapter knew only A and B, a claim of A and C would fail because of
  // C.
  return (
    unavailableCode === null &&
    capabilities.length > 0 &&
    capabilities.every((capability) => known.includes(capability)) &&
    (environment.environmentKind !== 'wsl' || isLinuxInWindows(environment))
  );
}

/**
 * WSL is a Linux inside Windows, so host and platform have to differ here. A distribution named
 * only by spaces counts as none.
 */
const isLinuxInWindows = (environment: LocalAgentEnvironment) =>
  environment.hostPlatform === 'windows' &&
  environment.platform === 'linux' &&
  environment.pathStyle === 'posix' &&
  environment.shellFamily === 'sh' &&
  Boolean(environment.distribution?.trim());
