/*
 * Keeps the file list's position and sizes in one record of the device document. New values and
 * stored ones both end in `parsePreferences`, so the same positions and ranges hold for both,
 * while a stored record must also carry schema version 1.
 */
import { lazy } from '../../common/lazy';
import { requireLocalRecord } from '../../local/checks';
import { LocalError } from '../../local/local_error';
import { requireFields, requireOneOf, requireWholeNumber } from '../../local/requests';
import { isPlainRecord } from '../../rules/records';
import type { LocalFileLayoutPreferences } from '../../types/local_file';
import { type DeviceDocument, DeviceRecord, requireDeviceDocument } from './device_document';

const POSITIONS = ['left', 'right', 'bottom'] as const;
const FIELDS = ['position', 'sideWidth', 'bottomHeight'] as const;

const INITIAL: LocalFileLayoutPreferences = { position: 'right', sideWidth: 420, bottomHeight: 280 };

/** Where the file list is shown beside the terminal, and how large it is. */
export class LocalFileLayout {
  readonly #record: DeviceRecord<LocalFileLayoutPreferences>;

  constructor(document: DeviceDocument) {
    this.#record = new DeviceRecord(document, 'localFileLayout', parseStored, INITIAL);
  }

  get(): LocalFileLayoutPreferences {
    return this.#record.read();
  }

  set(value: unknown): LocalFileLayoutPreferences {
    // Parsed before the record is touched, so a bad value throws without any write.
    const preferences = parsePreferences(value);
    // Throws if the stored record is damaged, so that it is never overwritten.
    this.#record.read();
    return this.#record.write(preferences);
  }
}

export const localFileLayout = lazy(() => new LocalFileLayout(requireDeviceDocument()));

/**
 * Both sizes are required whatever the position, so the record holds a width even while the list
 * is at the bottom.
 */
function parsePreferences(value: unknown): LocalFileLayoutPreferences {
  const { position, sideWidth, bottomHeight } = requireFields(value, FIELDS);
  return {
    position: requireOneOf(position, POSITIONS),
    sideWidth: requireWholeNumber(sideWidth, 260, 760),
    bottomHeight: requireWholeNumber(bottomHeight, 180, 600),
  };
}

/** Earlier versions also stored `syncMode`. It is dropped at the next write. */
function parseStored(value: unknown): LocalFileLayoutPreferences {
  // The old field is listed just when the value has it, so records with and without it can both be
  // read.
  const hasSyncMode = isPlainRecord(value) && Object.hasOwn(value, 'syncMode');
  const fields = ['schemaVersion', ...FIELDS, ...(hasSyncMode ? ['syncMode'] : [])] as const;
  // Takes the version and the old field out, so that `rest` brings `parsePreferences` the layout
  // fields alone.
  const { schemaVersion, syncMode, ...rest } = requireLocalRecord<string>(
    value,
    fields,
    'LOCAL_STATE_INVALID',
  );
  if (schemaVersion !== 1) throw new LocalError('LOCAL_STATE_INVALID');
  if (hasSyncMode) requireOneOf(syncMode, ['auto', 'open', 'off']);
  return parsePreferences(rest);
}
