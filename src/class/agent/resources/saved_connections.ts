/** Saved hosts and FTP connections as resources. */
import { isDeepStrictEqual } from 'node:util';
import { and, asc, eq, type SQL, sql } from 'drizzle-orm';
import { requireHandle } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { FtpConnection } from '../../../entity/ftp';
import { Terminal } from '../../../entity/terminal';
import { AGENT_CAPABILITIES } from '../../../rules/agent_capabilities';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { HostSystem } from '../../../types/saved_host';
import { findRow } from '../../database/rows';
import { hashAgentArguments } from '../policy/argument_hash';
import { type FrozenCall, freezeCall } from '../policy/frozen_call';
import { isRetiredConnection } from '../policy/resource_refs';
import { hashAgentPermissionArguments } from '../policy/tool_permissions';
import { FTP_ADAPTER, REMOTE_LINUX_SFTP_ADAPTER, REMOTE_LINUX_SSH_ADAPTER } from './adapters';
import type { AgentResourceProvider, ResolvedAgentResource } from './providers';

/** What all connections of a kind have in common. */
type KindFacts = Omit<ResolvedAgentResource, 'ref' | 'label' | 'machine'>;

const TABLES = { terminal: Terminal, ftp: FtpConnection };

const machineOf = ({ host, port, user }: Record<'host' | 'user', string> & { port: number }): string =>
  hashAgentArguments({ host, port, user });

/**
 * Fails when a connection leads to another machine by now, or logs in as somebody else, than when the run was given it:
 * what the person has approved, and what the model knows, was about that one.
 */
export function assertSameMachine({ ref, machine }: BoundAgentResourceSnapshot): void {
  if (!machine || (ref.kind !== 'terminal' && ref.kind !== 'ftp')) return;
  const saved = findRow(requireHandle('dataSource'), TABLES[ref.kind], ref.connectionId);
  if (saved && machineOf(saved) !== machine)
    throw new Refusal('此连接的地址、端口或用户在任务开始后已更改，未执行任何操作；请发起新的任务');
}

/** A call on servers, or on none: it stands as long as each connection that it names leads to the same machine. */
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

class SavedConnectionProvider implements AgentResourceProvider {
  readonly id: string;

  constructor(
    private readonly kind: 'terminal' | 'ftp',
    private readonly facts: KindFacts,
    private readonly isUsable?: SQL,
  ) {
    this.id = facts.providerId;
  }

  /** Oldest first. */
  async listAvailable(): Promise<ResolvedAgentResource[]> {
    return this.read();
  }

  async resolve(ref: AgentResourceRef): Promise<ResolvedAgentResource | undefined> {
    return ref.kind === this.kind ? this.read(eq(TABLES[this.kind].id, ref.connectionId))[0] : undefined;
  }

  /** Secrets stay where they are. */
  private read(condition?: SQL): ResolvedAgentResource[] {
    const { kind, facts, isUsable } = this;
    const table = TABLES[kind];
    return requireHandle('dataSource')
      .select({ id: table.id, name: table.name, host: table.host, port: table.port, user: table.user })
      .from(table)
      .where(and(isUsable, condition))
      .orderBy(asc(table.createdTime), asc(sql`${table}.rowid`))
      .all()
      .filter(({ id }) => !isRetiredConnection(id))
      .map(({ id, name, ...login }) => ({
        ref: { kind, connectionId: id },
        label: name || login.host || id,
        machine: machineOf(login),
        ...structuredClone(facts),
      }));
  }
}

/** Hosts that run Linux; no other system's shell is known here. */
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
