/** The authorised folder as a resource of runs, and what can be done in it. */
import { anySignal } from '../../../../common/any_signal';
import { common } from '../../../../common/common';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../../types/agent_resource';
import type { LocalPlatform } from '../../../../types/local_profile';
import { isRetiredConnection } from '../../policy/resource_refs';
import type { AgentExecutionAdapter } from '../../resources/adapters';
import type { AgentResourceProvider, ResolvedAgentResource } from '../../resources/providers';
import type { LocalAgentCall } from './calls';
import { LocalAgentChanges, type RollbackResult, type WorkspaceWrite, type WriteResult } from './changes';
import type { WorkspaceCommand } from './command_request';
import { type CommandResult, LocalAgentCommands } from './commands';
import { LocalAgentError, localAgentErrorCode } from './errors';
import { LocalAgentFiles, WORKSPACE_CAPABILITIES } from './files';
import { LocalAgentTrash, type TrashResult, type WorkspaceDeletion } from './trash';
import { currentLocalAgentWorkspaces, type LocalAgentWorkspaces } from './workspaces';

export const LOCAL_AGENT_ADAPTER: AgentExecutionAdapter = {
  id: 'local-workspace-read',
  resourceKinds: ['terminal'],
  capabilities: WORKSPACE_CAPABILITIES,
};

const PROVIDER_ID = 'local-workspace';
const LOCAL_PROCESS = { location: 'local', transport: 'local_process' } as const;
const PROFILES = {
  win32: { ...LOCAL_PROCESS, platform: 'windows', shell: 'powershell', pathStyle: 'windows' },
  darwin: { ...LOCAL_PROCESS, platform: 'macos', shell: 'posix', pathStyle: 'posix' },
  linux: { ...LOCAL_PROCESS, platform: 'linux', shell: 'posix', pathStyle: 'posix' },
} as const satisfies Record<LocalPlatform, BoundAgentResourceSnapshot['executionProfile']>;

export class LocalAgentResourceProvider implements AgentResourceProvider {
  readonly id = PROVIDER_ID;

  constructor(private readonly workspaces?: LocalAgentWorkspaces) {}

  async listAvailable(): Promise<ResolvedAgentResource[]> {
    if (!this.workspaces && !common.deviceStore) return [];
    const workspaces = this.workspaces ?? currentLocalAgentWorkspaces();
    const { workspace } = workspaces.getState();
    if (!workspace) return [];
    return [
      {
        ref: workspace.resourceRef,
        label: workspace.path,
        capabilities: [...WORKSPACE_CAPABILITIES],
        providerId: this.id,
        executorIds: [LOCAL_AGENT_ADAPTER.id],
        executionProfile: PROFILES[workspaces.platform],
      },
    ];
  }

  async resolve(ref: AgentResourceRef): Promise<ResolvedAgentResource | undefined> {
    if (ref.kind !== 'terminal' || !isRetiredConnection(ref.connectionId)) return undefined;
    const isMeant = (found: AgentResourceRef) =>
      found.kind !== 'local' && found.connectionId === ref.connectionId;
    return (await this.listAvailable()).find((resource) => isMeant(resource.ref));
  }
}

/** Refuses a resource that claims to be an authorised folder but isn't described as one. */
export function assertLocalAgentSnapshot({
  ref,
  providerId,
  executorIds,
  executionProfile,
  capabilities,
}: BoundAgentResourceSnapshot): void {
  const isLocal = executionProfile?.location === 'local';
  const isNamedSo = ref.kind !== 'local' && isRetiredConnection(ref.connectionId);
  if (ref.kind !== 'local' && !isLocal && !isNamedSo) return;
  const isGenuine =
    isNamedSo &&
    isLocal &&
    ref.kind === 'terminal' &&
    providerId === PROVIDER_ID &&
    executorIds.join() === LOCAL_AGENT_ADAPTER.id &&
    capabilities.every((capability) => WORKSPACE_CAPABILITIES.includes(capability));
  if (!isGenuine) throw new LocalAgentError('LOCAL_AGENT_RESOURCE_REVOKED');
}

const createExecutors = (workspaces: LocalAgentWorkspaces) => ({
  files: new LocalAgentFiles(workspaces),
  changes: new LocalAgentChanges(workspaces),
  commands: new LocalAgentCommands(workspaces),
  trash: new LocalAgentTrash(workspaces),
});
type Executors = ReturnType<typeof createExecutors>;

/** All callers in one folder share these, and with them the limits on calls at once. */
const executors = new WeakMap<LocalAgentWorkspaces, Executors>();

function executorsOf(workspaces: LocalAgentWorkspaces): Executors {
  const found = executors.get(workspaces) ?? createExecutors(workspaces);
  executors.set(workspaces, found);
  return found;
}

/** The adapter works in the folder that is authorised at the time of each call, unless one is given. */
export function createLocalAgentExecutionAdapter(given?: LocalAgentWorkspaces) {
  const current = () => given ?? currentLocalAgentWorkspaces();
  const reading =
    <Call extends unknown[], Result>(read: (this: LocalAgentFiles, ...call: Call) => Promise<Result>) =>
    async (...call: Call): Promise<Result> => {
      try {
        return await read.apply(executorsOf(current()).files, call);
      } catch (error) {
        throw new LocalAgentError(localAgentErrorCode(error));
      }
    };
  const changing =
    <Input, Result>(
      change: (
        executors: Executors,
        ...call: [id: string, call: LocalAgentCall, input: Input, signal: AbortSignal]
      ) => Promise<Result>,
    ) =>
    (id: string, call: LocalAgentCall, input: Input, signal: AbortSignal): Promise<Result> =>
      trackLocalOperation(signal, (until) => change(executorsOf(current()), id, call, input, until));
  const { context, list, stat, read, searchFile, search } = LocalAgentFiles.prototype;
  return {
    ...LOCAL_AGENT_ADAPTER,
    capabilities: [...WORKSPACE_CAPABILITIES],
    assertCurrent: (id: string) => current().requireRoot(id),
    context: reading(context),
    list: reading(list),
    stat: reading(stat),
    read: reading(read),
    searchFile: reading(searchFile),
    searchWorkspace: reading(search),
    localWrite: changing<WorkspaceWrite, WriteResult>(({ changes }, ...call) => changes.write(...call)),
    localRollback: changing<string, RollbackResult>(({ changes }, ...call) => changes.rollback(...call)),
    localDelete: changing<WorkspaceDeletion, TrashResult>(({ trash }, ...call) => trash.delete(...call)),
    localCommand: changing<WorkspaceCommand, CommandResult>(({ commands }, ...call) =>
      commands.execute(...call),
    ),
  };
}

/** Operations that may change something and haven't ended. */
const running = new Set<Promise<unknown>>();
const closing = new AbortController();

async function trackLocalOperation<T>(
  caller: AbortSignal,
  operation: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  if (closing.signal.aborted) throw new LocalAgentError('LOCAL_OPERATION_CANCELED');
  using signal = anySignal(caller, closing.signal);
  const work = Promise.resolve(signal).then(operation);
  running.add(work);
  try {
    return await work;
  } finally {
    running.delete(work);
  }
}

/**
 * Ends the operations that may change something and refuses new ones. Settles when none is at work any more.
 */
export async function shutdownLocalAgentExecutions(): Promise<void> {
  closing.abort();
  await Promise.allSettled(running);
}
