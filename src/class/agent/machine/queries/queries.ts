/**
 * What the agent can ask about a system. Each query always reads the same from the system, and picks its
 * answer from that.
 */
import { CONTROL } from '../../../../local/checks';
import { type Fields, invalidInput, requireInteger } from '../calls/request';
import { PAGE_FIELDS, pageOf, requirePage } from './page';
import type { NativePortRow } from './port_rows';
import type { NativeProcessRow } from './process_rows';
import type { SystemSource } from './system_source';
import { describeVersions, VERSIONED_TOOLS, type VersionedTool } from './tool_versions';

/**
 * The tuple keeps its literal names, so the type below is drawn from it and the record
 * NATIVE_QUERIES must hold an entry for each: a name added here without a query doesn't compile.
 */
export const NATIVE_SYSTEM_TOOL_NAMES = [
  'native_system_info',
  'native_tool_versions',
  'native_process_list',
  'native_port_list',
] as const;
export type NativeSystemToolName = (typeof NATIVE_SYSTEM_TOOL_NAMES)[number];

export interface NativeQuery {
  /** The arguments with all defaults. Used as a request, they give the same query again. */
  arguments: Record<string, unknown>;
  read(system: SystemSource): Promise<unknown>;
}

interface QueryKind {
  fields: readonly string[];
  /**
   * Throws on wrong arguments before the system is asked anything. The query it returns keeps the
   * checked values, so `read` needs no checks of its own.
   */
  prepare(given: Fields): NativeQuery;
}

const MAX_NAME_LENGTH = 128;
const MAX_PID = 0xffff_ffff;
const MAX_PORT = 65_535;

export const NATIVE_QUERIES: Record<NativeSystemToolName, QueryKind> = {
  native_system_info: {
    fields: [],
    prepare: () => ({ arguments: {}, read: (system) => system.readFacts() }),
  },
  native_tool_versions: {
    fields: ['tools'],
    prepare(given) {
      const tools = requireTools(given.tools);
      return {
        arguments: { tools },
        // Texts and tools are matched by their place in the list, so both calls must get the same
        // `tools` in the same order.
        read: async (system) => describeVersions(tools, await system.readVersions(tools)),
      };
    },
  },
  native_process_list: {
    fields: [...PAGE_FIELDS, 'name', 'pid'],
    prepare(given) {
      const page = requirePage(given);
      const name = given.name === undefined ? undefined : requireName(given.name);
      const pid = given.pid === undefined ? undefined : requireInteger(given.pid, 0, MAX_PID);
      // Both filters must hold when both are given. The name may stand anywhere and in any case:
      // "code" finds "VSCode".
      const isAsked = (row: NativeProcessRow) =>
        (pid === undefined || row.pid === pid) &&
        (name === undefined || row.name.toLowerCase().includes(name.toLowerCase()));
      // Spreading `false` adds nothing, so a filter that wasn't given leaves no key. The
      // comparison is with undefined because pid 0 is a valid filter and would be lost in a plain
      // truth test.
      return {
        arguments: { ...page, ...(name !== undefined && { name }), ...(pid !== undefined && { pid }) },
        // Filtering comes before paging, so `total` and `nextOffset` count matches only. With 120
        // matches, offset 100 and limit 50, the page holds 20 rows and `nextOffset` is null.
        read: async (system) => pageOf((await system.readProcesses()).filter(isAsked), page),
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
      // The protocol is checked again here, because ThisSystem heeds `protocols` only on macOS and
      // returns both kinds elsewhere.
      const isAsked = (row: NativePortRow) =>
        protocols.includes(row.protocol) && (port === undefined || row.port === port);
      return {
        arguments: { ...page, protocol, ...(port !== undefined && { port }) },
        read: async (system) => pageOf((await system.readPorts(protocols)).filter(isAsked), page),
      };
    },
  },
};

function requireTools(value: unknown): VersionedTool[] {
  if (value === undefined) return VERSIONED_TOOLS;
  // Goes through the known tools, not the given ones, so the order is fixed: ['node', 'git'] gives
  // ['git', 'node']. A value that is no array leaves the list empty and is refused before its
  // length is read.
  const tools = VERSIONED_TOOLS.filter((tool) => Array.isArray(value) && value.includes(tool));
  // There are as many known tools as values: so none is unknown, none comes twice and there is no gap.
  if (tools.length === 0 || tools.length !== (value as unknown[]).length) throw invalidInput();
  return tools;
}

function requireName(value: unknown): string {
  if (typeof value !== 'string' || value === '' || value.length > MAX_NAME_LENGTH || CONTROL.test(value))
    throw invalidInput();
  return value;
}
