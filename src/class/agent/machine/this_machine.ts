/** The agent's one hold on this machine: its environments, and the sessions of runs in them. */
import { requireHandle } from '../../../common/common';
import { onQuit } from '../../../common/quit';
import { requireLocalPlatform } from '../../../local/checks';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import { localTerminalProfiles } from '../../local_terminal/profiles/profiles';
import { localTerminalSessions } from '../../local_terminal/sessions';
import { onLocalIpcInvalidated } from '../../page_document/caller';
import { nativeHelper } from '../../process/native_helper';
import { LocalAgentContextError } from '../policy/local_errors';
import { chosenMode } from '../policy/mode_in_force';
import { agentStore } from '../records/agent_store';
import type { LocalNativeCallContext } from './calls/call_context';
import { LocalAgentEnvironmentRegistry, type LocalExecutionIdentity } from './environments/environments';
import { findShellCapabilities } from './environments/shell_capabilities';
import { wslCallTarget } from './environments/wsl_call_target';
import { probeLocalWslEnvironment, verifyLocalWslEnvironment } from './environments/wsl_environment';
import { LocalAgentContextManager } from './sessions/context_manager';
import { type LocalAgentOwner, localAgentOwnerKey } from './sessions/owner';

export interface ThisMachine {
  registry: LocalAgentEnvironmentRegistry;
  contexts: LocalAgentContextManager;
}

let opening: Promise<ThisMachine> | undefined;
let opened: ThisMachine | undefined;

/** Opens the registry and the sessions once for the whole program. Fails as long as the device's record can't be read. */
export function openThisMachine(): Promise<ThisMachine> {
  opening ??= open().catch((error) => {
    opening = undefined;
    throw error;
  });
  return opening;
}

/** Undefined until somebody has opened it. Until then, no run works on this machine. */
export const thisMachine = (): ThisMachine | undefined => opened;

async function open(): Promise<ThisMachine> {
  const store = requireHandle('deviceStore');
  const deviceId = await localTerminalProfiles().getDeviceId(new AbortController().signal);
  const registry = new LocalAgentEnvironmentRegistry({
    store,
    deviceId,
    platform: requireLocalPlatform(process.platform),
    nativeSupport: findShellCapabilities,
    wslSupport: probeLocalWslEnvironment,
    wslVerify: verifyLocalWslEnvironment,
  });
  const contexts = new LocalAgentContextManager({
    registry,
    terminals: localTerminalSessions,
    permissionMode: chosenMode,
    publish: (runId, state) => agentStore().updateLocalSession(runId, state),
    keepReady: () => nativeHelper.keepReady(),
  });
  onLocalIpcInvalidated((ended) => contexts.invalidateOwner(localAgentOwnerKey(ended)));
  onQuit('agent on this machine', () => Promise.all([registry.shutdown(), contexts.shutdown()]));
  opened = { registry, contexts };
  return opened;
}

/** What one call of a run may rely on, taken from the run's session in that environment. */
export function nativeCallContext(
  { registry, contexts }: ThisMachine,
  owner: LocalAgentOwner,
  {
    runId,
    operationId,
    target,
    signal,
  }: Pick<LocalNativeCallContext, 'runId' | 'operationId' | 'signal'> & {
    target: AgentLocalResourceRef;
  },
): LocalNativeCallContext {
  const { snapshot } = contexts.assertSession(owner, runId, target);
  const identify = (): LocalExecutionIdentity =>
    snapshot.environmentKind === 'wsl'
      ? registry.assertWslExecutionIdentity(target, owner.signal)
      : registry.assertNativeExecutionIdentity(target, owner.signal);
  const identity = identify();
  const wsl = wslCallTarget(registry, target, identity);
  return {
    ...{ runId, operationId, signal, executable: identity.executable, ownerKey: owner.ownerKey },
    ...(wsl && { wsl }),
    snapshot: structuredClone(snapshot),
    environment: registry.getEnvironment(target, owner.signal),
    assertCurrent() {
      const present = contexts.assertSession(owner, runId, target);
      if (present.snapshot.sessionId !== snapshot.sessionId || present.signal.aborted)
        throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_EXPIRED');
      if (identify().guestIdentity !== identity.guestIdentity)
        throw new LocalAgentContextError('LOCAL_AGENT_ENVIRONMENT_CHANGED');
    },
  };
}
