import type { LocalExecutionSnapshot } from '../../../types/local_agent_session';
import type { LocalAgentEnvironmentDto } from './environment_catalogue';

/** What one call on this machine may rely on. Only the main process makes one, from the session of the run. */
export interface LocalNativeCallContext {
  runId: string;
  /** The id of the call. */
  operationId: string;
  /** The page document that started the run. */
  ownerKey: string;
  snapshot: LocalExecutionSnapshot;
  environment: LocalAgentEnvironmentDto;
  /** The registered shell. */
  executable: string;
  /** Of the preparation. */
  signal: AbortSignal;
  /** Never waits. Throws once the session, the shell or the person's permission is no longer the same. */
  assertCurrent: () => void;
}
