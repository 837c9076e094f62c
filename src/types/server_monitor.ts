/**
 * How a server is doing. Sizes are bytes, rates bytes a second, and shares percent. A figure is missing while it isn't
 * known: the server doesn't tell it, or it needs a second look.
 */
export interface MonitorSample {
  /** Milliseconds since 1970, like every time here. */
  sampledAt: number;
  os: {
    name: string;
    version: string;
    /** Whole ones. */
    uptimeDays?: number;
    /** Whole ones, all days included. */
    uptimeHours?: number;
  };
  cpu: {
    modelName: string;
    /** Of all cores together. */
    usage?: number;
    usages: CoreUsage[];
  };
  mem?: MemoryFigures;
  net: InterfaceFigures[];
  /** The interface that leads to the rest of the world, as far as that can be told. */
  mainInterface?: string;
  /** The fullest first. */
  disks?: DiskFigures[];
  /** Of all disks together. */
  diskTraffic?: DiskTraffic;
}

export interface CoreUsage {
  name: string;
  usage?: number;
}

export interface MemoryFigures {
  memTotal: number;
  /** What programs could still get. */
  memAvailable: number;
  /** As `free` counts it, buffers included. */
  cached: number;
  /** All the rest. */
  memUsed: number;
  memUsagePercent: number;
}

export interface InterfaceFigures {
  iface: string;
  /** Since the interface came up, like all that are no rates. */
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
  /** Less than what is left where the system keeps some for itself. */
  available: number;
  /** Of what people can use. */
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
  /** This login may run no commands. */
  | 'MONITOR_COMMAND_FAILED'
  | 'MONITOR_INVALID_DATA';
