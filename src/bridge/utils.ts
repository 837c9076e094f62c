import type { ShellCapabilities } from '../shell/types';
import type { ServiceResult } from '../types/service_result';

/** File and system helpers of the page; their failures carry no code. */
export interface PageUtils {
  /** The whole text of a chosen or dropped file, up to 2 MiB. */
  readFileText(file: File): Promise<ServiceResult<string>>;
  /** The absolute local path of a dropped file or folder. */
  getPathForFile(file: File): Promise<ServiceResult<string>>;
  getPlatform(): string;
  /** What this desktop can do; ask here, never by the platform's name. */
  readonly capabilities: ShellCapabilities;
  /** Hands an address to the system's default program for it. */
  openUrl(url: string): Promise<ServiceResult>;
}
