import { randomUUID } from 'node:crypto';
import { common } from '../../../common/common';
import { isDiskFull } from '../../../common/errors';
import { lazy } from '../../../common/lazy';
import { requireLocalPlatform, requireUuid } from '../../../local/checks';
import { LocalError, localProfileErrorCode } from '../../../local/local_error';
import type { LocalProfile, LocalTerminalState, StoredLocalProfile } from '../../../types/local_profile';
import type {
  LocalProfileAvailability,
  LocalTerminalProfileEntry,
  LocalTerminalProfileList,
} from '../../../types/local_terminal';
import type { LocalWslDiscovery, LocalWslFailureCode } from '../../../types/local_wsl';
import { checkProfile, executableKey, type ProfileMachine } from './profile_check';
import { parseLocalProfileParams, parseLocalTerminalState } from './profile_validation';
import { type Detection, detectShells, isFault, isSameShell, mergeDetected } from './shell_detection';

/** The stored document of this device. When `set` returns, the change is on the disk. */
export interface DeviceStore {
  get(key: string): unknown;
  set(key: string, value: unknown): void;
}

/** A profile that a terminal uses. It can't be deleted until it is released. */
export interface LocalTerminalProfileLease {
  deviceId: string;
  /** The profile as it was when the terminal started. */
  profile: StoredLocalProfile;
  /** May be called several times; only the first call counts. */
  release(): void;
}

const KEY = 'localTerminal';

/**
 * Errors of a search for WSL that pass by themselves, so the person's default shell isn't changed for them.
 */
const PASSING_FAILURES = new Set<LocalWslFailureCode>([
  'LOCAL_WSL_QUERY_FAILED',
  'LOCAL_WSL_QUERY_TIMEOUT',
  'LOCAL_WSL_OUTPUT_LIMIT',
]);

/**
 * This device's shell profiles and its id. One operation at a time reads the record, works on a copy, and
 * writes it once at its end, or not at all. A damaged record is reported, and left for a person to look at.
 */
export class LocalTerminalProfiles {
  private queue: Promise<unknown> = Promise.resolve();
  /** The number of terminals that use each profile, by its id. */
  private readonly leases = new Map<string, number>();
  /**
   * The record of a new device whose disk is full. It is kept in memory, since the person may need a terminal
   * to make room.
   */
  private unsaved: LocalTerminalState | undefined;

  constructor(private readonly dependencies: ProfileMachine & { store: DeviceStore }) {
    requireLocalPlatform(dependencies.platform);
  }

  /** Newly installed shells are added only if `detect` is set, or on a new device. */
  list(signal: AbortSignal, detect = false): Promise<LocalTerminalProfileList> {
    return this.serialize(signal, async () => {
      const state = this.read();
      const detection = await detectShells(this.dependencies, signal);
      const next = state ?? newState();
      if (!state || detect) mergeDetected(next.profiles, detection.profiles);
      return this.commit(next, detection, signal);
    });
  }

  getDeviceId(signal: AbortSignal): Promise<string> {
    return this.serialize(signal, async () => {
      const { deviceId } = this.read() ?? (await this.initialize(signal));
      return deviceId;
    });
  }

  create(value: unknown, signal: AbortSignal): Promise<LocalTerminalProfileList> {
    return this.save(null, value, signal);
  }

  async update(id: unknown, value: unknown, signal: AbortSignal): Promise<LocalTerminalProfileList> {
    return this.save(requireUuid(id), value, signal);
  }

  async remove(value: unknown, signal: AbortSignal): Promise<LocalTerminalProfileList> {
    const id = requireUuid(value);
    return this.serialize(signal, async () => {
      const state = this.readExisting();
      const profile = findProfile(state, id);
      if (this.leases.has(id)) throw new LocalError('LOCAL_PROFILE_IN_USE');
      state.profiles = state.profiles.filter((other) => other !== profile);
      return this.commit(state, await detectShells(this.dependencies, signal), signal);
    });
  }

  async setDefault(value: unknown, signal: AbortSignal): Promise<LocalTerminalProfileList> {
    const id = requireUuid(value);
    return this.serialize(signal, async () => {
      const state = this.readExisting();
      findProfile(state, id);
      return this.commit(state, await detectShells(this.dependencies, signal), signal, id);
    });
  }

  /**
   * Gives a copy of the profile, or of the default one, for one terminal. The start itself checks it again.
   */
  async captureForSession(id: string | null, signal: AbortSignal): Promise<LocalTerminalProfileLease> {
    let lease: LocalTerminalProfileLease | undefined;
    try {
      return await this.serialize(signal, async () => {
        const state = this.read() ?? (await this.initialize(signal));
        const wanted = id ?? state.defaultProfileId;
        if (wanted === null) throw new LocalError('LOCAL_PROFILE_DEFAULT_REQUIRED');
        const profile = findProfile(state, wanted);
        if (!profile.enabled) throw new LocalError('LOCAL_PROFILE_UNAVAILABLE');
        signal.throwIfAborted();
        lease = this.lease(state.deviceId, profile);
        return lease;
      });
    } catch (error) {
      lease?.release();
      throw error;
    }
  }

  private lease(deviceId: string, profile: StoredLocalProfile): LocalTerminalProfileLease {
    const { id } = profile;
    this.leases.set(id, (this.leases.get(id) ?? 0) + 1);
    let released = false;
    const release = () => {
      if (released) return;
      released = true;
      const left = (this.leases.get(id) ?? 0) - 1;
      if (left > 0) this.leases.set(id, left);
      else this.leases.delete(id);
    };
    return { deviceId, profile, release };
  }

  private async save(
    id: string | null,
    value: unknown,
    signal: AbortSignal,
  ): Promise<LocalTerminalProfileList> {
    const { profile, setAsDefault } = parseLocalProfileParams(value, this.dependencies.platform);
    return this.serialize(signal, async () => {
      const stored = id === null ? this.read() : this.readExisting();
      const present = stored && id !== null ? findProfile(stored, id) : null;
      const detection = await detectShells(this.dependencies, signal);
      const checked =
        present && savesUnchecked(present, profile)
          ? profile
          : await checkProfile(this.dependencies, profile, signal, detection.wsl);
      if (setAsDefault && !profile.enabled) throw new LocalError('LOCAL_PROFILE_UNAVAILABLE');

      const state = stored ?? newState();
      if (!stored) mergeDetected(state.profiles, detection.profiles);
      const { id: savedId, source } = present ?? { id: randomUUID(), source: 'custom' as const };
      const saved = { ...checked, id: savedId, source };
      if (present) state.profiles = state.profiles.map((other) => (other === present ? saved : other));
      else state.profiles.push(saved);
      return this.commit(state, detection, signal, setAsDefault ? savedId : null);
    });
  }

  /** Runs one operation after another. An error in one doesn't stop the next. */
  private serialize<T>(signal: AbortSignal, operation: () => Promise<T>): Promise<T> {
    const turn = this.queue.then(async () => {
      signal.throwIfAborted();
      const result = await operation();
      signal.throwIfAborted();
      return result;
    });
    this.queue = turn.catch(() => undefined);
    return turn;
  }

  private async initialize(signal: AbortSignal): Promise<LocalTerminalState> {
    const state = newState();
    const detection = await detectShells(this.dependencies, signal);
    mergeDetected(state.profiles, detection.profiles);
    await this.commit(state, detection, signal);
    return state;
  }

  /** Null on a new device. */
  private read(): LocalTerminalState | null {
    const stored = this.readStored();
    if (stored === undefined && this.unsaved) return structuredClone(this.unsaved);
    return stored === undefined ? null : parseLocalTerminalState(stored, this.dependencies.platform);
  }

  private readExisting(): LocalTerminalState {
    const state = this.read();
    if (!state) throw new LocalError('LOCAL_PROFILE_NOT_FOUND');
    return state;
  }

  private readStored(): unknown {
    try {
      return this.dependencies.store.get(KEY);
    } catch (cause) {
      throw new LocalError('LOCAL_STATE_INVALID', { cause });
    }
  }

  /**
   * Sorts the profiles, checks which can be used, chooses the default, and writes the record if it has
   * changed.
   */
  private async commit(
    state: LocalTerminalState,
    { profiles: detected, wsl }: Detection,
    signal: AbortSignal,
    explicitDefault: string | null = null,
  ): Promise<LocalTerminalProfileList> {
    const { platform, store } = this.dependencies;
    state.profiles = inOrder(state.profiles, detected);
    const profiles: LocalTerminalProfileEntry[] = [];
    for (const profile of state.profiles) {
      const availability = await this.availabilityOf(profile, wsl, signal);
      const { args, allowlist } = profile;
      profiles.push({
        ...profile,
        args: [...args],
        allowlist: [...allowlist],
        isDefault: false,
        availability,
      });
    }
    state.defaultProfileId = chooseDefault(state.defaultProfileId, explicitDefault, profiles, wsl);
    for (const profile of profiles) profile.isDefault = profile.id === state.defaultProfileId;

    signal.throwIfAborted();
    const next = storedForm(state);
    const stored = this.readStored();
    if (JSON.stringify(next) !== JSON.stringify(stored)) {
      try {
        store.set(KEY, next);
        this.unsaved = undefined;
      } catch (cause) {
        if (stored !== undefined || !isDiskFull(cause))
          throw new LocalError('LOCAL_STATE_WRITE_FAILED', { cause });
        this.unsaved = next;
      }
    }
    const { deviceId, defaultProfileId } = state;
    return { deviceId, resourceId: `local:${deviceId}`, platform, profiles, defaultProfileId, wsl };
  }

  private async availabilityOf(
    profile: StoredLocalProfile,
    wsl: LocalWslDiscovery,
    signal: AbortSignal,
  ): Promise<LocalProfileAvailability> {
    if (!profile.enabled) return { status: 'unavailable', code: 'LOCAL_PROFILE_UNAVAILABLE' };
    const { id: _id, source: _source, ...fields } = profile;
    try {
      await checkProfile(this.dependencies, fields, signal, wsl);
      return { status: 'available' };
    } catch (error) {
      signal.throwIfAborted();
      if (isFault(error)) throw error;
      return { status: 'unavailable', code: localProfileErrorCode(error) };
    }
  }
}

export const localTerminalProfiles = lazy(() => {
  const store = common.deviceStore;
  if (!store) throw new LocalError('LOCAL_DEVICE_STATE_INVALID');
  return new LocalTerminalProfiles({ store, platform: requireLocalPlatform(process.platform) });
});

const newState = (): LocalTerminalState => ({
  schemaVersion: 1,
  deviceId: randomUUID(),
  profiles: [],
  defaultProfileId: null,
});

function findProfile({ profiles }: LocalTerminalState, id: string): StoredLocalProfile {
  const profile = profiles.find((stored) => stored.id === id);
  if (!profile) throw new LocalError('LOCAL_PROFILE_NOT_FOUND');
  return profile;
}

/**
 * Whether the change can be saved without looking at the disk. A profile that can't be reached any more can
 * still be switched off, and a distribution's profile can be edited while WSL gives no answer.
 */
function savesUnchecked(stored: StoredLocalProfile, next: LocalProfile): boolean {
  if (stored.shell === 'wsl' && next.shell === 'wsl')
    return stored.distribution === next.distribution && executableKey(stored) === executableKey(next);
  if (stored.shell === 'wsl' || next.shell === 'wsl' || next.enabled) return false;
  return stored.executable === next.executable && stored.directory === next.directory;
}

/**
 * Sorts the profiles as the detected shells are sorted. Every other profile comes after the detected shell
 * with the same program, or at the end.
 */
function inOrder(profiles: StoredLocalProfile[], detected: LocalProfile[]): StoredLocalProfile[] {
  const rank = (profile: StoredLocalProfile) => {
    const index = detected.findIndex((shell) => isSameShell(profile, shell));
    return index < 0 ? detected.length : index;
  };
  return profiles
    .map((profile) => ({ profile, rank: rank(profile) }))
    .sort((a, b) => a.rank - b.rank || (a.profile.id < b.profile.id ? -1 : 1))
    .map(({ profile }) => profile);
}

/**
 * The stored default stays while it can be used. Otherwise the first shell that can be used takes its place.
 */
function chooseDefault(
  stored: string | null,
  explicit: string | null,
  profiles: LocalTerminalProfileEntry[],
  wsl: LocalWslDiscovery,
): string | null {
  const usable = profiles.filter(({ availability }) => availability.status === 'available');
  const isUsable = (id: string) => usable.some((profile) => profile.id === id);
  if (explicit !== null) {
    if (!isUsable(explicit)) throw new LocalError('LOCAL_PROFILE_UNAVAILABLE');
    return explicit;
  }
  const present = profiles.find((profile) => profile.id === stored);
  const unanswered = wsl.status === 'unavailable' && PASSING_FAILURES.has(wsl.code);
  if (present && (isUsable(present.id) || (unanswered && present.enabled && present.shell === 'wsl')))
    return present.id;
  return usable[0]?.id ?? null;
}

/** Puts the members in a fixed order, so that an unchanged record has an unchanged text. */
function storedForm({ schemaVersion, deviceId, profiles, defaultProfileId }: LocalTerminalState) {
  const ordered = profiles.map((profile) => {
    const { name, executable, args, directory, environment, allowlist, enabled, platform, shell } = profile;
    const fields = { name, executable, args, directory, environment, allowlist, enabled, platform, shell };
    const { distribution, id, source } = profile;
    return { ...fields, ...(distribution === undefined ? {} : { distribution }), id, source };
  });
  return { schemaVersion, deviceId, profiles: ordered, defaultProfileId };
}
