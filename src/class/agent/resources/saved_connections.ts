/** Gives saved hosts and FTP connections as resources. */
import { isDeepStrictEqual } from 'node:util';
import { and, asc, eq, type SQL, sql } from 'drizzle-orm';
import { requireHandle } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { FtpConnection } from '../../../entity/ftp';
import { Terminal } from '../../../entity/terminal';
import { AGENT_CAPABILITIES } from '../../../rules/agent_capabilities';
import type {
  AgentRemoteResourceRef,
  AgentResourceRef,
  BoundAgentResourceSnapshot,
} from '../../../types/agent_resource';
import { HostSystem } from '../../../types/saved_host';
import { findRow } from '../../database/rows';
import { placeOfSite } from '../../ftp/client';
import { tellMoved } from '../../place';
import { placeOfHost } from '../../ssh/prepare';
import { hashAgentArguments } from '../policy/argument_hash';
import { type FrozenCall, freezeCall } from '../policy/frozen_call';
import { isRetiredConnection } from '../policy/resource_refs';
import { hashAgentPermissionArguments } from '../policy/tool_permissions';
import { FTP_ADAPTER, REMOTE_LINUX_SFTP_ADAPTER, REMOTE_LINUX_SSH_ADAPTER } from './adapters';
import type { AgentResourceProvider, ResolvedAgentResource } from './providers';

/** What all connections of a kind have in common. */
type KindFacts = Omit<ResolvedAgentResource, 'ref' | 'label' | 'machine'>;

const TABLES = { terminal: Terminal, ftp: FtpConnection };

type SavedKind = keyof typeof TABLES;

/**
 * Runs of earlier versions stored a machine in this form: a digest of the connection's own fields, without
 * its shared login and the way there.
 */
const OLD_MACHINE = /^[0-9a-f]{64}$/;

/** Where a saved connection leads now, see `class/place`. Fails when it can't be connected with. */
export function machineOf(kind: SavedKind, id: string): string | undefined {
  const database = requireHandle('dataSource');
  if (kind === 'ftp') {
    const site = findRow(database, FtpConnection, id);
    return site && placeOfSite(site);
  }
  const host = findRow(database, Terminal, id);
  return host && placeOfHost(host);
}

/** The present name of a saved connection; undefined if it was deleted. */
export function savedNameOf({ kind, connectionId }: AgentRemoteResourceRef): string | undefined {
  if (kind === 'database') return undefined;
  const saved = findRow(requireHandle('dataSource'), TABLES[kind], connectionId);
  return saved && (saved.name || saved.host);
}

/**
 * Fails if a connection by now leads to another machine, or logs in as somebody else, than when the run was
 * given it: what the person has approved, and what the model knows, was about that one.
 */
export function assertSameMachine({ ref, machine }: BoundAgentResourceSnapshot): void {
  if (!machine || (ref.kind !== 'terminal' && ref.kind !== 'ftp')) return;
  const { kind, connectionId: id } = ref;
  if (OLD_MACHINE.test(machine)) {
    const saved = findRow(requireHandle('dataSource'), TABLES[kind], id);
    const isSame = !saved || hashAgentArguments(ownFieldsOf(saved)) === machine;
    if (!isSame) throw movedSince(`${say('PLACE_ADDRESS')} / ${say('PLACE_USER')}`);
    return;
  }
  const now = machineOf(kind, id);
  // If the connection was deleted, the operation that needs it says so.
  if (now !== undefined && now !== machine) throw movedSince(tellMoved(machine, now));
}

/**
 * Freezes a call on servers, or on no resource. It stays valid as long as each connection that it names leads
 * to the same machine.
 */
export function freezeServerCall(
  toolName: string,
  args: Record<string, unknown>,
  resources: readonly BoundAgentResourceSnapshot[],
): FrozenCall {
  const named = Object.values(args);
  const own = resources.filter(({ ref }) => named.some((value) => isDeepStrictEqual(value, ref)));
  const hash = (frozen: Record<string, unknown>) => hashAgentPermissionArguments(toolName, frozen);
  return freezeCall(args, hash, () => own.forEach(assertSameMachine));
}
const ownFieldsOf = ({ host, port, user }: { host: string; port: number; user: string }) => ({
  host,
  port,
  user,
});

/** Fails if a change would be taken back on another machine than the one where it was made. */
export function assertSamePlace(kind: SavedKind, id: string, place: string): void {
  const now = machineOf(kind, id);
  if (now && place && now !== place)
    throw new Refusal(say('AGENT_CHANGE_ELSEWHERE', { changes: tellMoved(place, now) }));
}

export const movedSince = (changes: string) => new Refusal(say('AGENT_MACHINE_CHANGED', { changes }));

class SavedConnectionProvider implements AgentResourceProvider {
  readonly id: string;

  constructor(
    private readonly kind: SavedKind,
    private readonly facts: KindFacts,
    private readonly isUsable?: SQL,
  ) {
    this.id = facts.providerId;
  }

  /** The oldest connection comes first. */
  async listAvailable(): Promise<ResolvedAgentResource[]> {
    return this.read();
  }

  async resolve(ref: AgentResourceRef): Promise<ResolvedAgentResource | undefined> {
    if (ref.kind !== this.kind) return undefined;
    const [found] = this.read(eq(TABLES[this.kind].id, ref.connectionId));
    const machine = machineOf(this.kind, ref.connectionId);
    return found && structuredClone(machine === undefined ? found : { ...found, machine });
  }

  /** Reads no secrets. Thousands of resources share one object of facts, so a run gets a copy. */
  private read(condition?: SQL): ResolvedAgentResource[] {
    const { kind, facts, isUsable } = this;
    const table = TABLES[kind];
    return requireHandle('dataSource')
      .select({ id: table.id, name: table.name, host: table.host })
      .from(table)
      .where(and(isUsable, condition))
      .orderBy(asc(table.createdTime), asc(sql`${table}.rowid`))
      .all()
      .filter(({ id }) => !isRetiredConnection(id))
      .map(({ id, name, host }) => ({
        ref: { kind, connectionId: id },
        label: name || host || id,
        ...facts,
      }));
  }
}

/** Only hosts that run Linux are offered: no other system's shell is known here. */
export class RemoteLinuxTerminalProvider extends SavedConnectionProvider {
  constructor() {
    const facts: KindFacts = {
      capabilities: [...AGENT_CAPABILITIES],
      executionProfile: {
        location: 'remote',
        transport: 'ssh',
        platform: 'linux',
        shell: 'posix',
        pathStyle: 'posix',
      },
      providerId: 'remote-linux-terminal',
      executorIds: [REMOTE_LINUX_SSH_ADAPTER.id, REMOTE_LINUX_SFTP_ADAPTER.id],
    };
    super('terminal', facts, eq(Terminal.osType, HostSystem.linux));
  }
}

export class FtpAgentResourceProvider extends SavedConnectionProvider {
  constructor() {
    const facts: KindFacts = {
      capabilities: [...FTP_ADAPTER.capabilities],
      providerId: 'ftp',
      executorIds: [FTP_ADAPTER.id],
    };
    super('ftp', facts);
  }
}
