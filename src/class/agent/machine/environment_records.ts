import type { LocalExecutionSnapshot } from '../../../types/local_agent_session';

/** What a look at the machine tells of one environment. */
export interface LocalAgentEnvironmentObservation
  extends Pick<LocalExecutionSnapshot, 'environmentKind' | 'distribution' | 'shellFamily'> {
  shellLabel: string;
  /** As it was looked for, not where links lead. */
  executable: string;
  /** Stays while the environment changes. */
  identity: string;
  /** Changes with the environment. */
  fingerprint: string;
}
