/** How a server is doing. Sizes are bytes, rates bytes a second, and shares percent with two decimals. */
export interface MonitorSample {
  /** Milliseconds since 1970, like every time here. */
  sampledAt: number;
  os: {
    name: string;
    version: string;
    uptimeDays: number;
  };
  cpu: {
    modelName: string;
    /** Of all cores together. */
    usage: number;
    usages: CoreUsage[];
    /** False for the first sample of a connection: usage and rates need two readings. */
    sampleReady: boolean;
  };
  mem: MemoryFigures;
  net: InterfaceFigures[];
  disk: DiskCapacity & {
    read: number;
    write: number;
    /** With "error" the capacity is an earlier one, which the server could not be asked for again. */
    capacityStatus: 'ready' | 'error';
    capacitySampledAt: number;
  };
}

export interface CoreUsage {
  name: string;
  usage: number;
}

export interface MemoryFigures {
  memTotal: number;
  memFree: number;
  buffers: number;
  cached: number;
  /** What programs hold and would not give back. */
  memUsed: number;
  memUsagePercent: number;
  swapTotal: number;
  swapFree: number;
  swapUsed: number;
  swapUsagePercent: number;
}

export interface InterfaceFigures {
  iface: string;
  /** Since the interface came up, like all that are no rates. */
  rxBytes: number;
  rxPackets: number;
  txBytes: number;
  txPackets: number;
  rxRate: number;
  txRate: number;
}

export interface DiskCapacity {
  totalSize: number;
  totalUsed: number;
  totalAvail: number;
  totalPercent: number;
}

export type MonitorErrorCode =
  | 'MONITOR_INVALID_PARAMS'
  | 'MONITOR_CONNECTION_FAILED'
  | 'MONITOR_NOT_READY'
  | 'MONITOR_DISCONNECTED'
  | 'MONITOR_TIMEOUT'
  | 'MONITOR_OUTPUT_LIMIT'
  /** The server can't do, or won't, what monitoring asks of it. */
  | 'MONITOR_COMMAND_FAILED'
  | 'MONITOR_INVALID_DATA';
