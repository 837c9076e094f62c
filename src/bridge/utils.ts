import type { ShellCapabilities } from '../shell/types';
import type { ServiceResult } from '../types/service_result';

/** Helpers of the page for files and the system. Their errors have no code. */
export interface PageUtils {
  /** The whole text of a chosen or dropped file, up to 2 MiB. */
  readFileText(file: File): Promise<ServiceResult<string>>;
  /** The absolute local path of a dropped file or folder. */
  getPathForFile(file: File): Promise<ServiceResult<string>>;
  getPlatform(): string;
  /** What this desktop can do. Use this instead of the platform's name. */
  readonly capabilities: ShellCapabilities;
  /** Opens an address in the system's default program for it. */
  openUrl(url: string): Promise<ServiceResult>;
}
