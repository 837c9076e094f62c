import type { LocalAgentEnvironment } from '../../../../types/local_agent_environment';
import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';

/** An environment, together with the shell and the revision that a session is bound to. */
export interface LocalAgentEnvironmentDto extends LocalAgentEnvironment {
  shellId: string;
  shellLabel: string;
  revision: number;
}

/** The WSL distribution that a call runs in. */
export interface WslCallTarget {
  distribution: string;
  guestIdentity: string;
  /**
   * Await this before anything runs in the distribution. It fails when the distribution was installed anew,
   * renamed, stopped or restarted.
   */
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
  /** Path of the registered shell; for a distribution, of the program with which Windows starts it. */
  executable: string;
  /** Only set when the call runs in a WSL distribution. */
  wsl?: WslCallTarget;
  /** Cancels the preparation of the call. Carrying it out has a signal of its own. */
  signal: AbortSignal;
  /** Throws once the session, the shell or the person's permission is no longer the same. Never waits. */
  assertCurrent: () => void;
}
