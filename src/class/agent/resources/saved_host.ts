import { requireHandle } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { TermGroup } from '../../../entity/term_group';
import { Terminal } from '../../../entity/terminal';
import { HostAuth, HostRoute, HostSystem } from '../../../types/saved_host';
import { findRow } from '../../database/rows';
import { trimmedText } from '../../trimmed_text';
import { AgentRefusal } from '../refusal';

type SavedHostRow = typeof Terminal.$inferSelect;

function requireHost(id: string, missing: string): SavedHostRow {
  const host = findRow(requireHandle('dataSource'), Terminal, id);
  if (!host) throw new AgentRefusal('AGENT_NOT_FOUND', missing);
  return host;
}

/** Checks a host's id that comes from the page. */
export const requireHostId = (id: unknown): string => requireHost(trimmedText(id), say('AGENT_HOST_GONE')).id;

/** Fails if the host was deleted, or isn't one with Linux any more, since the run was given it. */
export function requireLinuxHost(id: string, missing: string, notLinux: string): SavedHostRow {
  const host = requireHost(id, missing);
  if (host.osType !== HostSystem.linux) throw new Refusal(notLinux);
  return host;
}

/** What the model may know of a host: no secret, and nothing that needs the host itself. */
export function describeHost(host: SavedHostRow): Record<string, unknown> {
  const { id, name, port, user, homeDir, remark, groupId, auType, proxyType } = host;
  const group = groupId === null ? undefined : findRow(requireHandle('dataSource'), TermGroup, groupId);
  return {
    id,
    name,
    host: host.host,
    port,
    user,
    osType: 'linux',
    homeDir,
    remark,
    group: group?.name ?? '',
    usesCredential: auType === HostAuth.credential,
    usesProxy: proxyType === HostRoute.proxy,
    usesJumpHost: proxyType === HostRoute.jumpHost,
  };
}
