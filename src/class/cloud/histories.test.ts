import { afterEach, beforeEach, expect, test } from 'vitest';
import { CloudService } from '../../../test/peers/cloud_service';
import { dice } from '../../../test/peers/dice';
import { Installation } from '../../../test/peers/installation';
import { buildSettings } from '../../common/build_settings';
import { requireHandle } from '../../common/common';
import { Command, CommandGroup, CommandSort } from '../../entity/command';
import { SavedProxy } from '../../entity/proxy';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import { HostAuth, type HostFields, HostRoute } from '../../types/saved_host';
import { commandTree } from '../commands/command_tree';
import { addCommand } from '../commands/commands';
import type { Entity } from '../database/rows';
import { addCredential, deleteCredential, getCredential, updateCredential } from '../hosts/credentials';
import { subtreeIds } from '../hosts/group_tree';
import { addGroup, deleteGroup, moveGroup } from '../hosts/groups';
import { addHost, deleteHost, getHost, moveHost, updateHost } from '../hosts/hosts';
import { addProxy, deleteProxy, readProxy, updateProxy } from '../proxy/saved_proxies';

let service: CloudService;
let devices: Installation[];

beforeEach(async () => {
  service = new CloudService();
  buildSettings.api = await service.listen();
  devices = [new Installation(), new Installation(), new Installation()];
  for (const device of devices) await device.signIn();
});
afterEach(() => {
  for (const device of devices) device.close();
  service.close();
});

const server = (host: string): HostFields => ({
  ...{ name: host, host, port: 22, osType: 0, auType: HostAuth.password, user: 'root', pass: `of ${host}` },
  proxyType: HostRoute.direct,
});
const login = (pass: string) => ({
  ...{ name: pass, auType: HostAuth.password, user: 'admin', pass },
  ...{ privateKey: '', passphrase: '' },
});
const proxy = (port: number) => ({ name: 'p', host: 'proxy', port, protocol: 2, user: '', pass: '' });

const all = <T extends Entity>(entity: T) => requireHandle('dataSource').select().from(entity).all();

interface Placed {
  id: string;
  entityId?: string;
  groupId?: string | null;
  parentId?: string | null;
  sort: number;
}

/** The lists of one kind as a person sees them, one line each. */
function listed(name: string, rows: Placed[]): string[] {
  const lists = new Map<string, string[]>();
  for (const { id, entityId, groupId, parentId } of rows.toSorted((one, other) => one.sort - other.sort)) {
    const holder = groupId || parentId || 'top';
    lists.set(holder, [...(lists.get(holder) ?? []), entityId ?? id]);
  }
  return [...lists].map(([holder, ids]) => `${name} in ${holder}: ${ids.join(' ')}`);
}

/** Everything that must be the same on each device, as one line a record and one a list. */
const saved = () =>
  [
    ...listed('hosts', all(Terminal)),
    ...listed('groups', all(TermGroup)),
    ...listed('commands', all(CommandSort)),
    ...all(Terminal).map((host) =>
      [
        ...[
          'host',
          host.id,
          host.host,
          host.remark,
          host.groupId ?? '',
          host.auType,
          host.pass,
          host.proxyType,
        ],
        ...(host.auType === HostAuth.credential ? [host.credentialId] : []),
        ...(host.proxyType === HostRoute.proxy ? [host.proxyId] : []),
        ...(host.proxyType === HostRoute.jumpHost ? [host.jumpId] : []),
      ].join(' '),
    ),
    ...all(TermGroup).map(({ id, parentId }) => `group ${id} ${parentId || ''}`),
    ...all(CommandGroup).map(({ id, parentId }) => `command group ${id} ${parentId || ''}`),
    ...all(Command).map(({ id, groupId }) => `command ${id} ${groupId || ''}`),
    ...all(TerminalCredential).map(({ id, pass }) => `login ${id} ${pass}`),
    ...all(SavedProxy).map(({ id, port }) => `proxy ${id} ${port}`),
  ].toSorted();

const EVERYTHING = Array.from({ length: 21 }, (_, action) => action);
/** Mostly moves, within the lists and between them. */
const SORTING = [0, 1, 4, 5, 9, 10, 11, 12, 13, 13, 13, 20, 20, 20, 21, 21, 22, 22];

test.each([
  [138, 60, EVERYTHING],
  [551, 60, EVERYTHING],
  [70, 150, EVERYTHING],
  [380, 150, EVERYTHING],
  [1, 90, SORTING],
])(
  'three devices that tidy up apart end alike, and nothing is lost that nobody deleted (%i)',
  async (seed, length, actions) => {
    const roll = dice(seed);
    const steps: string[] = [];
    const made = new Set<string>();
    const deleted = new Set<string>();
    let next = 200;
    /** Addresses, passwords and ports that somebody has changed, and that must not come back. Each is there once. */
    const replaced = new Set<string>();
    const one = (entity: Entity): string | undefined => {
      const ids = (all(entity) as { id: string }[]).map(({ id }) => id).toSorted();
      return ids[roll(ids.length)];
    };
    const add = (kind: string) => {
      made.add(`${kind}${next}`);
      return `${kind}${next}`;
    };
    const change = (id: string, fields: Partial<HostFields>) => {
      const { group, ...host } = getHost(id);
      updateHost(id, { ...host, groupId: group?.id ?? '', ...fields });
      if (fields.host) replaced.add(host.host);
    };
    const act = () => {
      const [host, group, credential, way] = [Terminal, TermGroup, TerminalCredential, SavedProxy].map(one);
      const action = actions[roll(actions.length)];
      next += 1;
      steps.push(`  ${action} ${host} ${group} ${credential} ${way}`);
      if (action === 0) addHost({ ...server(`${next}`), groupId: group }, add('h'));
      else if (action === 1) addGroup(roll(2) ? group : null, `${next}`, add('g'));
      else if (action === 2) addCredential(login(`pass ${next}`), add('c'));
      else if (action === 3) addProxy(proxy(next), add('p'));
      else if (action === 4 && group) {
        const inside = subtreeIds(requireHandle('dataSource'), group);
        for (const { id, groupId } of all(Terminal)) if (inside.includes(groupId ?? '')) deleted.add(id);
        for (const id of inside) deleted.add(id);
        deleteGroup(group);
      } else if (action === 5 && host) {
        deleted.add(host);
        deleteHost(host);
      } else if (action === 6 && credential) {
        deleted.add(credential);
        deleteCredential(credential);
      } else if (action === 7 && way) {
        deleted.add(way);
        deleteProxy(way);
      } else if (action === 8 && credential) {
        const { pass } = getCredential(credential);
        updateCredential(credential, login(`pass ${next}`));
        replaced.add(pass);
      } else if (action === 9 && host && group) moveGroupOf(group, one(TermGroup));
      else if (action === 10)
        addCommand({ name: `${next}`, value: 'x', groupId: one(CommandGroup) }, add('x'));
      else if (action === 11) commandTree.addGroup('', `${next}`, add('y'));
      else if (action === 12) {
        const folder = one(CommandGroup);
        if (!folder) return;
        deleted.add(folder);
        for (const { id, groupId } of all(Command)) if (groupId === folder) deleted.add(id);
        commandTree.deleteGroup(folder);
      } else if (action === 13) {
        const [command, folder] = [one(Command), one(CommandGroup)];
        if (command) commandTree.move(command, 'command', folder ?? '', 1 + roll(4));
      } else if (action === 21) {
        const folder = one(CommandGroup);
        if (folder) commandTree.move(folder, 'group', '', 1 + roll(4));
      } else if (action === 22) {
        if (group) moveGroup(group, null, roll(3));
      } else if (!host) return;
      else if (action === 14 && credential) {
        // An address and its login are one choice.
        change(host, { host: `at ${next}`, auType: HostAuth.credential, credentialId: credential });
      } else if (action === 18) {
        change(host, { host: `at ${next}` });
      } else if (action === 19 && way) {
        const { port } = readProxy(requireHandle('dataSource'), way);
        updateProxy(way, proxy(next));
        replaced.add(`${port}`);
      } else if (action === 15 && way) change(host, { proxyType: HostRoute.proxy, proxyId: way });
      else if (action === 16 && host !== one(Terminal))
        change(host, {
          proxyType: HostRoute.jumpHost,
          jumpId: all(Terminal).find(({ id }) => id !== host)?.id,
        });
      else moveHost(host, roll(2) ? group : getHost(host).group?.id, roll(4));
    };
    const moveGroupOf = (group: string, parent: string | undefined) => {
      if (parent && !subtreeIds(requireHandle('dataSource'), group).includes(parent))
        moveGroup(group, parent, roll(3));
    };
    devices[0]?.do(() => {
      for (const kind of ['a', 'b']) {
        addCredential(login(`login ${kind}`), `c${kind}`);
        addProxy(proxy(kind.charCodeAt(0)), `p${kind}`);
        addGroup(null, kind, `g${kind}`);
        commandTree.addGroup('', kind, `y${kind}`);
        addHost({ ...server(kind), auType: HostAuth.credential, credentialId: `c${kind}` }, `h${kind}`);
        addHost({ ...server(`2${kind}`), proxyType: HostRoute.proxy, proxyId: `p${kind}` }, `i${kind}`);
      }
    });
    for (const device of devices) {
      await device.pull();
      await device.push();
    }
    for (let step = 0; step < length; step++) {
      const at = roll(3);
      const device = devices[at] as Installation;
      const action = roll(8);
      steps.push(`${at}: ${['pull', 'push', 'sync'][action] ?? 'act'}`);
      if (action === 0 || action === 2) await device.pull();
      if (action === 1 || action === 2) await device.push();
      if (action > 2) {
        try {
          device.do(act);
        } catch (error) {
          steps.push(`  ${error}`);
        }
      }
    }
    for (let round = 0; round < 4; round++) {
      for (const device of devices) {
        await device.pull();
        await device.push();
      }
    }
    const [office, laptop, home] = devices.map((device) => device.do(saved));
    expect(laptop, steps.join('\n')).toEqual(office);
    expect(home, steps.join('\n')).toEqual(office);
    const now = devices[0]?.do(() => [
      ...all(Terminal).map(({ host }) => host),
      ...all(TerminalCredential).map(({ pass }) => pass),
      ...all(SavedProxy).map(({ port }) => `${port}`),
    ]);
    expect(
      now?.filter((value) => replaced.has(value)),
      steps.join('\n'),
    ).toEqual([]);
    const ids = new Set(
      [Terminal, TermGroup, TerminalCredential, SavedProxy, Command, CommandGroup].flatMap((entity) =>
        devices[0]?.do(() => (all(entity) as { id: string }[]).map(({ id }) => id)),
      ),
    );
    expect(
      [...made].filter((id) => !deleted.has(id) && !ids.has(id)),
      steps.join('\n'),
    ).toEqual([]);
    const broken = devices[0]?.do(() =>
      all(Terminal).filter(
        (host) =>
          (host.auType === HostAuth.credential && !ids.has(host.credentialId)) ||
          (host.proxyType === HostRoute.proxy && !ids.has(host.proxyId)),
      ),
    );
    expect(broken, steps.join('\n')).toEqual([]);
  },
);
