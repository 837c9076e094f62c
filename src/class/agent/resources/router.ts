/*
 * Leads each operation of a tool call to an adapter that can carry it out. `route` makes one
 * function for each operation; it first has `resolve` check the call, the resource and the
 * capability, then announces a possible change, and at last hands the adapter a target with the
 * logins of the call. Those logins are kept by the call's signal, separately for root, so that
 * operations of one call share them. `endCall` closes both sets and has to be called on the same
 * router with the same signal.
 */
import { Refusal } from '../../../common/errors';
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { LocalAgentContextError } from '../policy/local_errors';
import { agentResourceRefKey, isRetiredResource } from '../policy/resource_refs';
import { type AgentExecutionAdapter, AgentExecutionAdapterRegistry } from './adapters';
import { assertLocalSnapshot } from './bound_resources';
import { CallLogins, type CallOfRun } from './call_logins';
import { ftpFiles } from './ftp_files';
import { remoteLinuxSsh } from './host_commands';
import { remoteLinuxSftp } from './host_files';
import type {
  AgentResourceRouter,
  ResourceOperation,
  ResourceOperations,
  ResourceResult,
  ResourceScope,
  RoutedOperation,
} from './operations';
import { assertSameMachine } from './saved_connections';

/**
 * Whatever isn't named here counts as a change, including `command` and `waitFor`. A new operation
 * is thus announced by `changing` until it is added.
 */
const ONLY_READING: readonly ResourceOperation[] = [
  ...(['context', 'list', 'stat', 'read', 'fetch', 'assertSearchable', 'search'] as const),
];

/** The connection on which an operation acts, and the logins that it shares with the others of its call. */
export interface OperationTarget extends Pick<ResourceScope, 'runId' | 'toolCallId'> {
  connectionId: string;
  logins: CallLogins;
}

/** A way to resources with the operations that it carries out. */
export interface RoutedAdapter extends AgentExecutionAdapter {
  /**
   * An adapter may leave out operations; `resolve` then tries the next executor of the resource.
   */
  operations: {
    [Operation in ResourceOperation]?: (
      target: OperationTarget,
      ...args: Parameters<ResourceOperations[Operation]>
    ) => Promise<ResourceResult<Operation>>;
  };
  /** Throws when the connection may no longer be used. */
  assertCurrent?(connectionId: string): void;
}

/** The only way from the agent's tools to hosts and FTP servers. It never leads to this machine. */
export class AgentExecutionRouter implements AgentResourceRouter {
  /**
   * These fields are set before `adapters` and `logins` below. That works because `route` only
   * returns a function, which reads them when it is called.
   */
  readonly command = this.route('command');
  readonly waitFor = this.route('waitFor');
  readonly context = this.route('context');
  readonly list = this.route('list');
  readonly stat = this.route('stat');
  readonly read = this.route('read');
  readonly fetch = this.route('fetch');
  readonly assertSearchable = this.route('assertSearchable');
  readonly search = this.route('search');
  readonly mkdir = this.route('mkdir');
  readonly rename = this.route('rename');
  readonly delete = this.route('delete');
  readonly chmod = this.route('chmod');
  readonly upload = this.route('upload');
  private readonly adapters = new AgentExecutionAdapterRegistry<RoutedAdapter>();
  /** The logins of each call, by its signal. A call may do one thing as root and the next one not. */
  private readonly logins = {
    own: new WeakMap<AbortSignal, CallLogins>(),
    root: new WeakMap<AbortSignal, CallLogins>(),
  };

  constructor(adapters: readonly RoutedAdapter[]) {
    // The order doesn't matter for the choice, which follows the `executorIds` of each resource. A
    // second adapter with the same id throws.
    for (const adapter of adapters) this.adapters.register(adapter);
  }

  assertCurrentResources(resources: readonly BoundAgentResourceSnapshot[]): void {
    for (const resource of resources) {
      if (resource.ref.kind === 'local') {
        // A local resource has no connection to ask about, so its snapshot is checked instead.
        assertLocalSnapshot(resource);
        continue;
      }
      if (isRetiredResource(resource)) throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
      const { connectionId } = resource.ref;
      // Every executor that is named gets asked, not only the one that will do the work. An
      // unknown id is passed over here, but makes `resolve` throw when it comes to it.
      for (const id of resource.executorIds) this.adapters.find(id)?.assertCurrent?.(connectionId);
    }
  }

  async endCall(scope: Pick<ResourceScope, 'signal'>): Promise<void> {
    // `loginsOf` creates a set that the call never used, and it is closed at once. It stays in the
    // map, so a late operation with this signal finds closed logins instead of opening new ones.
    await Promise.all([false, true].map((asRoot) => this.loginsOf(scope, asRoot).close()));
  }

  /** Everything is checked before each operation, since a tool may ask for anything at any time. */
  private route<Operation extends ResourceOperation>(operation: Operation): RoutedOperation<Operation> {
    return async (scope, ref, capability, ...args) => {
      // Comes before `changing`, so a refused operation is never announced as a change. As the
      // function is async, a failed check rejects the promise and isn't thrown at the caller
      // directly.
      const carryOut = this.resolve(scope, ref, capability, operation);
      if (!ONLY_READING.includes(operation)) scope.changing?.();
      const { runId = '', toolCallId = '' } = scope;
      const target = { connectionId: connectionIdOf(ref), logins: this.loginsOf(scope), runId, toolCallId };
      return carryOut(target, ...args);
    };
  }

  private resolve<Operation extends ResourceOperation>(
    { requiredCapabilities, boundResources }: ResourceScope,
    ref: AgentResourceRef,
    capability: AgentCapability,
    operation: Operation,
  ): NonNullable<RoutedAdapter['operations'][Operation]> {
    // The tool call itself has to declare the capability, whatever the resource would allow. The
    // resource is checked for it separately below.
    if (!requiredCapabilities.includes(capability))
      throw new Error(`Agent tool attempted to use undeclared capability: ${capability}`);
    const key = agentResourceRefKey(ref);
    const resource = boundResources.find((bound) => agentResourceRefKey(bound.ref) === key);
    if (!resource) throw new Refusal(`Agent execution resource is not bound: ${key}`);
    // The check is repeated for each operation, since a connection may have become unusable after
    // the call began.
    this.assertCurrentResources([resource]);
    assertSameMachine(resource);
    if (!resource.capabilities.includes(capability))
      throw new Refusal(`Agent execution resource lacks capability ${capability}: ${key}`);
    for (const id of resource.executorIds) {
      // Throws for an unregistered id or an adapter that doesn't support this kind, so a later
      // executor isn't tried in its place.
      const { capabilities, operations } = this.adapters.require(id, ref.kind);
      const carryOut = operations[operation];
      // The adapter needs both the operation and the capability. With the executors A, which can't
      // list, and B, which can list with `file.read`, a list for `file.read` goes to B.
      if (carryOut && capabilities.includes(capability)) return carryOut;
    }
    throw new Refusal(
      `No Agent execution adapter can perform ${operation} for capability ${capability}: ${key}`,
    );
  }

  /** The logins of a call. If it has ended, they stay closed. */
  private loginsOf(call: CallOfRun, asRoot = call.asRoot === true): CallLogins {
    const known = this.logins[asRoot ? 'root' : 'own'];
    const { signal, waiting, runId } = call;
    // The first operation with a signal decides `waiting` and `runId` for the later ones that
    // share its logins. An empty `runId` is left out.
    const logins = known.get(signal) ?? new CallLogins({ signal, waiting, ...(runId && { runId }), asRoot });
    known.set(signal, logins);
    return logins;
  }
}

function connectionIdOf(ref: AgentResourceRef): string {
  // The last barrier for a local ref, should it have passed all checks: without a connection id no
  // target can be made.
  if (ref.kind === 'local') throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  return ref.connectionId;
}

/**
 * Each router has its own maps of logins, so two routers share none even for the same signal.
 */
export const createCurrentAgentExecutionRouter = () =>
  new AgentExecutionRouter([remoteLinuxSsh, remoteLinuxSftp, ftpFiles]);
