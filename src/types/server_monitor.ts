/**
 * The state of a server. Sizes are in bytes, rates in bytes per second, and shares in percent. A figure is
 * missing when the server doesn't tell it, or when it needs a second sample.
 */
export interface MonitorSample {
  /** In milliseconds since 1970. */
  sampledAt: number;
  os: {
    name: string;
    version: string;
    /** Full days. */
    uptimeDays?: number;
    /** Full hours, including those of all days. */
    uptimeHours?: number;
  };
  cpu: {
    modelName: string;
    /** The use of all cores together. */
    usage?: number;
    usages: CoreUsage[];
  };
  mem?: MemoryFigures;
  net: InterfaceFigures[];
  /** The interface that leads to the internet, as far as that can be told. */
  mainInterface?: string;
  /** The fullest disk comes first. */
  disks?: DiskFigures[];
  /** The traffic of all disks together. */
  diskTraffic?: DiskTraffic;
}

export interface CoreUsage {
  name: string;
  usage?: number;
}

export interface MemoryFigures {
  memTotal: number;
  /** The memory that programs could still get. */
  memAvailable: number;
  /** The cache as the command `free` counts it, including buffers. */
  cached: number;
  /** The total without the available memory. */
  memUsed: number;
  memUsagePercent: number;
}

export interface InterfaceFigures {
  iface: string;
  /** Bytes and packets are counted since the interface came up. */
  rxBytes: number;
  rxPackets: number;
  txBytes: number;
  txPackets: number;
  rxRate?: number;
  txRate?: number;
}

export interface DiskFigures {
  mount: string;
  size: number;
  used: number;
  /** The room that people can use. The system may reserve some of the free space for itself. */
  available: number;
  /** The used share of the room that people can use. */
  percent: number;
}

export interface DiskTraffic {
  read: number;
  write: number;
}

export type MonitorErrorCode =
  | 'MONITOR_INVALID_PARAMS'
  | 'MONITOR_CONNECTION_FAILED'
  | 'MONITOR_NOT_READY'
  | 'MONITOR_DISCONNECTED'
  | 'MONITOR_TIMEOUT'
  | 'MONITOR_OUTPUT_LIMIT'
  /** The login isn't allowed to run commands. */
  | 'MONITOR_COMMAND_FAILED'
  | 'MONITOR_INVALID_DATA';
