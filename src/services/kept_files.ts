import { dismissKeptFiles, keptFiles } from '../class/storage/files_beside';
import type { KeptFile } from '../types/kept_file';
import type { ServiceResult } from '../types/service_result';
import { answer, ServiceBase } from './base';

/** What an interruption has left for the person to look at; news arrive on `kept_files_callbacks`. */
export class KeptFiles extends ServiceBase {
  static list(): ServiceResult<KeptFile[]> {
    return KeptFiles.ok(keptFiles());
  }

  /** The person has read of them. The files themselves stay. */
  static dismiss(ids: string[]): Promise<ServiceResult> {
    return answer(() => dismissKeptFiles(ids));
  }
}
