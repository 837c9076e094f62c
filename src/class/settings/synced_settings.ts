/*
 * Hands a `config` record to `restoreSetting`, split into its value and `changed` names.
 */
import type { SyncedKind } from '../cloud/synced_kind';
import { restoreSetting } from './app_settings';

export const syncedSettings: SyncedKind = {
  restore: {
    config: (id, { value, changed }: { value: unknown; changed?: string[] }) =>
      restoreSetting(id, value, changed),
  },
};
