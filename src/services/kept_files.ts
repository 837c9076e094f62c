import { dismissKeptFiles, keptFiles } from '../class/storage/files_beside';
import type { KeptFile } from '../types/kept_file';
import type { ServiceResult } from '../types/service_result';
import { answer, ServiceBase } from './base';

/**
 * Files that were left by an interruption, for the person to look at. Changes of the list arrive on
 * `kept_files_callbacks`.
 */
export class KeptFiles extends ServiceBase {
  static list(): ServiceResult<KeptFile[]> {
    return KeptFiles.ok(keptFiles());
  }

  /** Removes files from the list after the person has read about them. The files themselves stay. */
  static dismiss(ids: string[]): Promise<ServiceResult> {
    return answer(() => dismissKeptFiles(ids));
  }
}
