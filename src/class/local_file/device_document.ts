import { common } from '../../common/common';
import { isDiskFull } from '../../common/errors';
import { LocalError } from '../../local/local_error';
import type { JsonStore } from '../storage/json_store';

/** The stored document of this device. When `set` returns, the change is on the disk. */
export type DeviceDocument = Pick<JsonStore, 'get' | 'set'>;

export function requireDeviceDocument(): DeviceDocument {
  if (!common.deviceStore) throw new LocalError('LOCAL_DEVICE_STATE_INVALID');
  return common.deviceStore;
}

/**
 * One record in this device's document. If it is damaged, every call throws, and it is left as it is for a
 * person to look at. A change counts only once it is on the disk.
 */
export class DeviceRecord<T extends object> {
  #value: T | null = null;

  constructor(
    private readonly document: DeviceDocument,
    private readonly key: string,
    /** May throw any error if the record isn't valid. */
    private readonly parse: (value: unknown) => T,
    /** The record of a new device. */
    private readonly initial: T,
  ) {}

  /** Gives a copy. */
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

  /**
   * On a full disk the first record is only kept in memory, so that files can still be used. The next change
   * that finds room stores it.
   */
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
