import type { NativePortRow, PortProtocol } from './port_rows';
import type { NativeProcessRow } from './process_rows';
import type { VersionedTool } from './tool_versions';

export interface SystemFacts {
  platform: string;
  architecture: string;
  release: string;
  cpuCount: number;
  totalMemoryBytes: number;
  freeMemoryBytes: number;
  uptimeSeconds: number;
}

/** A system that can be asked about itself: this machine, or a distribution. */
export interface SystemSource {
  readFacts(): Promise<SystemFacts>;
  /** All that each tool prints when it is asked for its version; null for a tool that can't be asked. */
  readVersions(tools: readonly VersionedTool[]): Promise<(string | null)[]>;
  readProcesses(): Promise<NativeProcessRow[]>;
  readPorts(protocols: readonly PortProtocol[]): Promise<NativePortRow[]>;
}
