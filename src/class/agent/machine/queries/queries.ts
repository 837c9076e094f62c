/** What the agent can ask about this machine. Each asks the same of the system every time, and picks from that. */
import { arch, availableParallelism, freemem, release, totalmem, uptime } from 'node:os';
import { CONTROL } from '../../../local/checks';
import { type Fields, invalidInput, requireInteger } from '../request';
import { PAGE_FIELDS, pageOf, requirePage } from './page';
import {
  type NativePortRow,
  type PortProtocol,
  parseNativeLinuxPorts,
  parseNativeMacPorts,
  parseNativeWindowsPorts,
} from './port_rows';
import {
  type NativeProcessRow,
  parseNativePosixProcesses,
  parseNativeWindowsProcesses,
} from './process_rows';
import { PORT_PROGRAMS, PROCESS_PROGRAM } from './programs';
import type { QueryRun } from './query_run';
import { readToolVersions, VERSIONED_TOOLS, type VersionedTool } from './tool_versions';
import { PORT_SCRIPT, PROCESS_SCRIPT } from './windows_scripts';

export const NATIVE_SYSTEM_TOOL_NAMES = [
  'native_system_info',
  'native_tool_versions',
  'native_process_list',
  'native_port_list',
] as const;
export type NativeSystemToolName = (typeof NATIVE_SYSTEM_TOOL_NAMES)[number];

export interface NativeQuery {
  /** With all defaults. Taken as a request, they give the same query again. */
  arguments: Record<string, unknown>;
  read(run: QueryRun): Promise<unknown>;
}

interface QueryKind {
  fields: readonly string[];
  prepare(given: Fields): NativeQuery;
}

const MAX_NAME_LENGTH = 128;
const MAX_PID = 0xffff_ffff;
const MAX_PORT = 65_535;

export const NATIVE_QUERIES: Record<NativeSystemToolName, QueryKind> = {
  native_system_info: {
    fields: [],
    prepare: () => ({ arguments: {}, read: async ({ platform }) => ({ platform, ...readSystemFacts() }) }),
  },
  native_tool_versions: {
    fields: ['tools'],
    prepare(given) {
      const tools = requireTools(given.tools);
      return { arguments: { tools }, read: (run) => readToolVersions(run, tools) };
    },
  },
  native_process_list: {
    fields: [...PAGE_FIELDS, 'name', 'pid'],
    prepare(given) {
      const page = requirePage(given);
      const name = given.name === undefined ? undefined : requireName(given.name);
      const pid = given.pid === undefined ? undefined : requireInteger(given.pid, 0, MAX_PID);
      const isAsked = (row: NativeProcessRow) =>
        (pid === undefined || row.pid === pid) &&
        (name === undefined || row.name.toLowerCase().includes(name.toLowerCase()));
      return {
        arguments: { ...page, ...(name !== undefined && { name }), ...(pid !== undefined && { pid }) },
        read: async (run) => pageOf((await readProcesses(run)).filter(isAsked), page),
      };
    },
  },
  native_port_list: {
    fields: [...PAGE_FIELDS, 'protocol', 'port'],
    prepare(given) {
      const page = requirePage(given);
      const { protocol = 'all' } = given;
      if (protocol !== 'all' && protocol !== 'tcp' && protocol !== 'udp') throw invalidInput();
      const port = given.port === undefined ? undefined : requireInteger(given.port, 1, MAX_PORT);
      const protocols = (['tcp', 'udp'] as const).filter((each) => protocol === 'all' || protocol === each);
      const isAsked = (row: NativePortRow) =>
        protocols.includes(row.protocol) && (port === undefined || row.port === port);
      return {
        arguments: { ...page, protocol, ...(port !== undefined && { port }) },
        read: async (run) => pageOf((await readPorts(run, protocols)).filter(isAsked), page),
      };
    },
  },
};

function requireTools(value: unknown): VersionedTool[] {
  if (value === undefined) return VERSIONED_TOOLS;
  const tools = VERSIONED_TOOLS.filter((tool) => Array.isArray(value) && value.includes(tool));
  // With as many as were given, there was no other, none twice and no gap.
  if (tools.length === 0 || tools.length !== (value as unknown[]).length) throw invalidInput();
  return tools;
}

function requireName(value: unknown): string {
  if (typeof value !== 'string' || value === '' || value.length > MAX_NAME_LENGTH || CONTROL.test(value))
    throw invalidInput();
  return value;
}

function readSystemFacts() {
  return {
    architecture: arch(),
    release: release(),
    cpuCount: availableParallelism(),
    totalMemoryBytes: totalmem(),
    freeMemoryBytes: freemem(),
    uptimeSeconds: Math.floor(uptime()),
  };
}

async function readProcesses(run: QueryRun): Promise<NativeProcessRow[]> {
  if (run.platform === 'windows') return parseNativeWindowsProcesses(await run.listByScript(PROCESS_SCRIPT));
  return parseNativePosixProcesses(
    await run.list(PROCESS_PROGRAM, ['-A', '-ww', '-o', 'pid=,ppid=,rss=,comm=']),
  );
}

async function readPorts(run: QueryRun, protocols: readonly PortProtocol[]): Promise<NativePortRow[]> {
  if (run.platform === 'windows') return parseNativeWindowsPorts(await run.listByScript(PORT_SCRIPT));
  if (run.platform === 'linux')
    return parseNativeLinuxPorts(await run.list(PORT_PROGRAMS.linux, ['-H', '-lntu']));
  const rows: NativePortRow[] = [];
  for (const protocol of protocols) {
    const sockets = protocol === 'tcp' ? ['-iTCP', '-sTCP:LISTEN'] : ['-iUDP'];
    const output = await run.list(
      PORT_PROGRAMS.macos,
      ['-nP', ...sockets, '-F0pfPn'],
      ({ exitCode, stdout, stderr }) => exitCode === 1 && stdout === '' && stderr === '',
    );
    rows.push(...parseNativeMacPorts(output, protocol));
  }
  return rows;
}
