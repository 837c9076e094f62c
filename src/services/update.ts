import { requireHandle } from '../common/common';
import type { ServiceResult } from '../types/service_result';
import { ServiceBase } from './base';

export interface Release {
  version: string;
  /** Marks the newest one. */
  is_latest: boolean;
  /** Seconds since the epoch. */
  createdAt: number;
}

/** The program's versions. Without an update service the running one is the only one known. */
export class Update extends ServiceBase {
  static version(): ServiceResult<string> {
    return Update.ok(requireHandle('shell').facts.version);
  }

  static versions(): ServiceResult<Release[]> {
    return Update.ok([]);
  }
}
