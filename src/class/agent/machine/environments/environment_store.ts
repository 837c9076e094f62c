import { isDeepStrictEqual } from 'node:util';
import type { LocalPlatform } from '../../../../types/local_profile';
import type { DeviceStore } from '../../../local_terminal/profiles/profiles';
import { LocalAgentEnvironmentError } from './environment_errors';
import { type LocalAgentEnvironmentState, parseState } from './environment_records';

const KEY = 'localAgentExecution';

/** The environments in the device's document, read anew each time: what was taken back holds at once. */
export class EnvironmentStore {
  constructor(
    private readonly store: DeviceStore,
    private readonly deviceId: string,
    private readonly platform: LocalPlatform,
  ) {}

  read(): LocalAgentEnvironmentState {
    return this.parse(this.readStored());
  }

  /**
   * Returns only when the document holds the state: nobody may be told of an id or an epoch that is gone at
   * the next start.
   */
  save(state: LocalAgentEnvironmentState): LocalAgentEnvironmentState {
    const next = this.parse(state);
    if (isDeepStrictEqual(this.readStored(), next)) return next;
    try {
      this.store.set(KEY, next);
    } catch (cause) {
      throw new LocalAgentEnvironmentError('LOCAL_AGENT_INTERNAL_ERROR', { cause });
    }
    if (!isDeepStrictEqual(this.readStored(), next))
      throw new LocalAgentEnvironmentError('LOCAL_AGENT_INTERNAL_ERROR');
    return next;
  }

  private parse(stored: unknown): LocalAgentEnvironmentState {
    return parseState(stored, this.deviceId, this.platform);
  }

  private readStored(): unknown {
    try {
      return this.store.get(KEY);
    } catch (cause) {
      throw new LocalAgentEnvironmentError('LOCAL_AGENT_INTERNAL_ERROR', { cause });
    }
  }
}
