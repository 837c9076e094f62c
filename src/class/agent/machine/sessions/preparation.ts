import { randomUUID } from 'node:crypto';
import { anySignal } from '../../../../common/any_signal';
import { withDeadline } from '../../../../local/deadline';
import { isLate } from '../../../../local/local_error';
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type { AgentPermissionMode } from '../../../../rules/permission_modes';
import type { AgentLocalResourceRef } from '../../../../types/agent_resource';
import type {
  LocalContextRequest,
  LocalExecutionSnapshot,
  PreparedLocalContext,
} from '../../../../types/local_agent_session';
import type { LocalTerminalSessions } from '../../../local_terminal/sessions';
import { contextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { agentResourceRefKey } from '../../policy/resource_refs';
import type { NativeDirectory } from '../calls/working_folder';
import type { LocalAgentEnvironmentRegistry } from '../environments/environments';
import { wslCallTarget } from '../environments/wsl_call_target';
import type { LocalAgentOwner } from './owner';
import { assertSameEnvironment } from './run_sessions';
import { findStartingFolder } from './starting_folder';

export interface PreparationDependencies {
  registry: Pick<
    LocalAgentEnvironmentRegistry,
    | 'refreshEnvironment'
    | 'getEnvironment'
    | 'getAuthorizationEpoch'
    | 'getExecutionIdentity'
    | 'verifyWslExecutionIdentity'
  >;
  terminals(): Pick<LocalTerminalSessions, 'captureAgentContext'>;
  /** The permission mode that is set now. */
  permissionMode(): AgentPermissionMode;
}

export interface ReadyContext {
  context: PreparedLocalContext;
  /** The snapshot that a run gets, except for the id of its session. */
  snapshot: Omit<LocalExecutionSnapshot, 'sessionId'>;
  folder: NativeDirectory;
  /** Throws once anything that the context was prepared with no longer holds. Never looks at the disk. */
  assertCurrent(): void;
}

const PREPARATION_MS = 15_000;
/** How long a prepared context can be used. By then, the person has pressed "send" or changed their mind. */
const LIFETIME_MS = 60_000;

/** Tries one environment for a task, and keeps it ready for a while. */
export class LocalContextPreparation {
  readonly result: Promise<PreparedLocalContext>;
  private readonly ending = new AbortController();
  private ready: ReadyContext | undefined;
  /** True while a start is using the context, and once a run has begun with it. */
  private isTaken = false;

  constructor(
    private readonly owner: LocalAgentOwner,
    private readonly request: LocalContextRequest,
    private readonly dependencies: PreparationDependencies,
  ) {
    this.result = this.prepare();
    // The caller learns of the failure from `result`.
    this.result.catch(() => this.end('LOCAL_AGENT_CANCELLED'));
  }

  /** Aborted when the preparation was cancelled or has failed, or when the permission was taken back. */
  get signal(): AbortSignal {
    return this.ending.signal;
  }

  get isPending(): boolean {
    return !this.ready && !this.signal.aborted;
  }

  /** True when no start can use the context any more. */
  get isOver(): boolean {
    const isExpired = this.ready !== undefined && Date.now() >= this.ready.context.expiresAt;
    return this.signal.aborted || this.isTaken || isExpired;
  }

  isFor(contextId: string): boolean {
    return this.ready?.context.contextId === contextId;
  }

  isIn(target: AgentLocalResourceRef): boolean {
    return agentResourceRefKey(target) === agentResourceRefKey(this.request.target);
  }

  isSame(request: LocalContextRequest): boolean {
    return JSON.stringify(request) === JSON.stringify(this.request);
  }

  /** Takes the context for one start. No other start can take it meanwhile. */
  take(): ReadyContext {
    if (!this.ready || this.isOver) throw contextError('LOCAL_AGENT_CONTEXT_EXPIRED');
    this.isTaken = true;
    return this.ready;
  }

  /** Called when the start has failed, so that another one can take the context. */
  giveBack(): void {
    this.isTaken = false;
  }

  /** Does nothing once a start has taken the context. */
  cancel(): void {
    if (!this.isTaken) this.end('LOCAL_AGENT_CANCELLED');
  }

  end(code: LocalAgentContextCode): void {
    this.ending.abort(contextError(code));
  }

  private async prepare(): Promise<PreparedLocalContext> {
    try {
      using caller = anySignal(this.owner.signal, this.signal);
      this.ready = await withDeadline(caller, PREPARATION_MS, (signal) => this.tryEnvironment(signal));
      return this.ready.context;
    } catch (error) {
      throw contextError(isLate(error) ? 'LOCAL_AGENT_TIMED_OUT' : localAgentContextErrorCode(error));
    }
  }

  private async tryEnvironment(signal: AbortSignal): Promise<ReadyContext> {
    const { owner, dependencies } = this;
    const { registry } = dependencies;
    const { target, directory } = this.request;
    const environment = await registry.refreshEnvironment(target, signal);
    const { revision: environmentRevision, shellId, shellFamily, environmentKind } = environment;
    const authorizationEpoch = registry.getAuthorizationEpoch(signal);
    const permissionMode = dependencies.permissionMode();

    const assertCurrent = () => {
      owner.assertCurrent();
      this.signal.throwIfAborted();
      if (registry.getAuthorizationEpoch(owner.signal) !== authorizationEpoch)
        throw contextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
      const present = registry.getEnvironment(target, owner.signal);
      assertSameEnvironment(present, { environmentRevision, shellId, environmentKind });
    };
    assertCurrent();
    const identity = registry.getExecutionIdentity(target, signal);
    const folder = await findStartingFolder(directory, {
      environment,
      identity,
      wsl: wslCallTarget(registry, target, identity),
      readTerminal: (id) => dependencies.terminals().captureAgentContext(owner.context, id),
      signal,
      assertCurrent,
    });
    assertCurrent();
    const shared = {
      ...({ schemaVersion: 1, target: { ...target }, cwdSource: directory.source } as const),
      ...{ environmentRevision, shellId, shellFamily, permissionMode, authorizationEpoch },
    };
    const { platform, pathStyle, distribution } = environment;
    const context: PreparedLocalContext = {
      ...shared,
      contextId: randomUUID(),
      cwd: folder.cwd,
      terminalSessionId: directory.source === 'terminal' ? directory.terminalSessionId : null,
      expiresAt: Date.now() + LIFETIME_MS,
    };
    const snapshot = {
      ...shared,
      ...{ environmentKind, platform, pathStyle, distribution, initialCwd: folder.cwd },
    };
    return { context, snapshot, folder, assertCurrent };
  }
}
