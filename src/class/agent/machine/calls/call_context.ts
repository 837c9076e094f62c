import type { LocalAgentEnvironment } from '../../../../types/local_agent_environment';
import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';

/** With what a session is bound to. */
export interface LocalAgentEnvironmentDto extends LocalAgentEnvironment {
  shellId: string;
  shellLabel: string;
  revision: number;
}

/** The very guest that a call is for. */
export interface WslCallTarget {
  distribution: string;
  guestIdentity: string;
  /** To be awaited before anything runs in it. Fails when it was installed anew, renamed, stopped or restarted. */
  verify(signal: AbortSignal): Promise<void>;
}

/** What one call on this machine may rely on. Only the main process makes one, from the session of the run. */
export interface LocalNativeCallContext {
  runId: string;
  /** The id of the call. */
  operationId: string;
  /** The page document that started the run. */
  ownerKey: string;
  snapshot: LocalExecutionSnapshot;
  environment: LocalAgentEnvironmentDto;
  /** The registered shell; for a distribution, the launcher that Windows has for it. */
  executable: string;
  /** For a distribution alone. */
  wsl?: WslCallTarget;
  /** Of the preparation. */
  signal: AbortSignal;
  /** Never waits. Throws once the session, the shell or the person's permission is no longer the same. */
  assertCurrent: () => void;
}
