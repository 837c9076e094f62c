/** Saved hosts and FTP connections as resources. */
import { and, asc, eq, type SQL, sql } from 'drizzle-orm';
import { requireHandle } from '../../../common/common';
import { FtpConnection } from '../../../entity/ftp';
import { Terminal } from '../../../entity/terminal';
import { AGENT_CAPABILITIES } from '../../../rules/agent_capabilities';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { HostSystem } from '../../../types/saved_host';
import { isRetiredConnection } from '../policy/resource_refs';
import { FTP_ADAPTER, REMOTE_LINUX_SFTP_ADAPTER, REMOTE_LINUX_SSH_ADAPTER } from './adapters';
import type { AgentResourceProvider, ResolvedAgentResource } from './providers';

/** What all connections of a kind have in common. */
type KindFacts = Omit<ResolvedAgentResource, 'ref' | 'label'>;

class SavedConnectionProvider implements AgentResourceProvider {
  readonly id: string;

  constructor(
    private readonly kind: 'terminal' | 'ftp',
    private readonly table: typeof Terminal | typeof FtpConnection,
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
    return ref.kind === this.kind ? this.read(eq(this.table.id, ref.connectionId))[0] : undefined;
  }

  /** Secrets stay where they are. */
  private read(condition?: SQL): ResolvedAgentResource[] {
    const { kind, table, facts, isUsable } = this;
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
    super('terminal', Terminal, facts, eq(Terminal.osType, HostSystem.linux));
  }
}

export class FtpAgentResourceProvider extends SavedConnectionProvider {
  constructor() {
    const facts: KindFacts = {
      capabilities: [...FTP_ADAPTER.capabilities],
      providerId: 'ftp',
      executorIds: [FTP_ADAPTER.id],
    };
    super('ftp', FtpConnection, facts);
  }
}
