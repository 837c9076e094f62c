import { common } from '../../common/common';
import { isDiskFull } from '../../common/errors';
import { LocalError } from '../../local/local_error';
import type { JsonStore } from '../storage/json_store';

/** The device's document; a write is on the disk when `set` returns. */
export type DeviceDocument = Pick<JsonStore, 'get' | 'set'>;

export function requireDeviceDocument(): DeviceDocument {
  if (!common.deviceStore) throw new LocalError('LOCAL_STATE_INVALID');
  return common.deviceStore;
}

/**
 * One record of the device's document. A damaged one is reported by every call and left as it is, for a
 * person to look at. A change counts when it is on the disk.
 */
export class DeviceRecord<T extends object> {
  #value: T | null = null;

  constructor(
    private readonly document: DeviceDocument,
    private readonly key: string,
    /** Throws whatever it likes at a record that isn't valid. */
    private readonly parse: (value: unknown) => T,
    /** Of a new device. */
    private readonly initial: T,
  ) {}

  /** A copy. */
  read(): T {
    if (!this.#value) {
      const stored = this.#stored();
      this.#value = stored ?? this.#begin();
    }
    return structuredClone(this.#value);
  }

  write(value: T): T {
    const next = structuredClone(value);
    try {
      this.document.set(this.key, { schemaVersion: 1, ...next });
    } catch (cause) {
      throw new LocalError('LOCAL_STATE_WRITE_FAILED', { cause });
    }
    this.#value = next;
    return structuredClone(next);
  }

  /** A full disk takes nobody's files away: it is written with the first change that finds room. */
  #begin(): T {
    try {
      return this.write(this.initial);
    } catch (error) {
      if (!isDiskFull((error as Error).cause)) throw error;
      return this.initial;
    }
  }

  #stored(): T | undefined {
    try {
      const value = this.document.get(this.key);
      return value === undefined ? undefined : this.parse(value);
    } catch {
      throw new LocalError('LOCAL_STATE_INVALID');
    }
  }
}
