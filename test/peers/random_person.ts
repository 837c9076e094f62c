/** Somebody who saves, changes, moves and deletes servers and what they need, at random, on several devices. */
import { commandTree } from '../../src/class/commands/command_tree';
import { addCommand } from '../../src/class/commands/commands';
import type { Entity } from '../../src/class/database/rows';
import {
  addCredential,
  deleteCredential,
  getCredential,
  updateCredential,
} from '../../src/class/hosts/credentials';
import { subtreeIds } from '../../src/class/hosts/group_tree';
import { addGroup, deleteGroup, moveGroup } from '../../src/class/hosts/groups';
import { addHost, deleteHost, getHost, moveHost, updateHost } from '../../src/class/hosts/hosts';
import { addProxy, deleteProxy, readProxy, updateProxy } from '../../src/class/proxy/saved_proxies';
import { requireHandle } from '../../src/common/common';
import { Refusal } from '../../src/common/errors';
import { Command, CommandGroup } from '../../src/entity/command';
import { SavedProxy } from '../../src/entity/proxy';
import { TermGroup } from '../../src/entity/term_group';
import { Terminal } from '../../src/entity/terminal';
import { TerminalCredential } from '../../src/entity/terminal_credential';
import { HostAuth, type HostFields, HostRoute } from '../../src/types/saved_host';

/**
 * The password is derived from the address, so both can be traced to the same act: "205" goes with
 * "of 205". `make` notes exactly these two texts in `entered`.
 */
const server = (host: string): HostFields => ({
  ...{ name: host, host, port: 22, osType: 0, auType: HostAuth.password, user: 'root', pass: `of ${host}` },
  proxyType: HostRoute.direct,
});
const login = (pass: string) => ({
  ...{ name: pass, auType: HostAuth.password, user: 'admin', pass },
  ...{ privateKey: '', passphrase: '' },
});
/**
 * The port carries the count of the act, which makes it the value to recognise this proxy by.
 */
const proxy = (port: number) => ({ name: 'p', host: 'proxy', port, protocol: 2, user: '', pass: '' });

export const all = <T extends Entity>(entity: T) => requireHandle('dataSource').select().from(entity).all();

/** The saved records that an act is about; each is empty where there is none. */
interface Chosen {
  host: string;
  group: string;
  credential: string;
  way: string;
}

/**
 * Each act gets records drawn beforehand and draws any further ones itself. `satisfies` checks the
 * signatures but keeps the keys, from which `Act` is made.
 */
const ACTS = {
  addHost: (person, { group }) =>
    person.make('h', group, (id, text) => addHost({ ...server(text), groupId: group }, id)),
  // Half of the groups get no parent. The parent also goes to `make` as the holder, so the new
  // group counts for the parent's account.
  addGroup: (person, { group }) => {
    const parent = person.roll(2) ? group : undefined;
    person.make('g', parent, (id, text) => addGroup(parent, text, id));
  },
  addLogin: (person) => person.make('c', undefined, (id, text) => addCredential(login(`of ${text}`), id)),
  addProxy: (person) => person.make('p', undefined, (id, text) => addProxy(proxy(Number(text)), id)),
  addCommand: (person) => {
    const groupId = person.choose(CommandGroup);
    person.make('x', groupId, (id, name) => addCommand({ name, value: 'x', groupId }, id));
  },
  addCommandGroup: (person) => person.make('y', undefined, (id, text) => commandTree.addGroup('', text, id)),

  deleteHost: (person, { host }) => person.delete([host], () => deleteHost(host)),
  deleteLogin: (person, { credential }) => person.delete([credential], () => deleteCredential(credential)),
  deleteProxy: (person, { way }) => person.delete([way], () => deleteProxy(way)),
  // What lies inside has to be collected before the deletion, since afterwards the tree no longer
  // tells which groups and hosts belonged to it.
  deleteGroup: (person, { group }) => {
    const inside = subtreeIds(requireHandle('dataSource'), group);
    const hosts = all(Terminal).filter(({ groupId }) => inside.includes(groupId ?? ''));
    person.delete([...inside, ...hosts.map(({ id }) => id)], () => deleteGroup(group));
  },
  // The commands are looked up first for the same reason as in `deleteGroup`, and are noted as
  // deleted along with their group.
  deleteCommandGroup: (person) => {
    const group = person.choose(CommandGroup);
    const commands = all(Command).filter(({ groupId }) => groupId === group);
    person.delete([group, ...commands.map(({ id }) => id)], () => commandTree.deleteGroup(group));
  },

  changeAddress: (person, { host }) => person.change(host, { host: person.enter(host) }),
  changeLogin: (person, { credential }) => {
    // The old password must be read before the update overwrites it. It joins `replaced` only
    // afterwards, so a refused update doesn't mark a password that is still in use.
    const { pass } = getCredential(credential);
    updateCredential(credential, login(person.enter(credential)));
    person.replaced.add(pass);
  },
  changeProxy: (person, { way }) => {
    const { port } = readProxy(requireHandle('dataSource'), way);
    // The count has already gone up for this act, so the new port differs from those that earlier
    // acts gave.
    updateProxy(way, proxy(person.count));
    person.replaced.add(`${port}`);
  },
  /** An address and its login are one choice. */
  shareLogin: (person, { host, credential }) => {
    const shared = { auType: HostAuth.credential, credentialId: credential };
    person.change(host, { host: person.enter(host), ...shared });
  },
  useProxy: (person, { host, way }) => person.change(host, { proxyType: HostRoute.proxy, proxyId: way }),
  // The jump host is drawn from all hosts, so it can be the very host that is changed.
  useJumpHost: (person, { host }) =>
    person.change(host, { proxyType: HostRoute.jumpHost, jumpId: person.choose(Terminal) }),

  // In about half of the cases the host stays in its group and only its place among the others
  // changes.
  moveHost: (person, { host, group }) =>
    moveHost(host, person.roll(2) ? group : getHost(host).group?.id, person.roll(4)),
  // The new parent is drawn from all groups and can be the group itself or one inside it. If that
  // is refused, `do` notes it as a step.
  moveGroup: (person, { group }) =>
    moveGroup(group, person.roll(2) ? person.choose(TermGroup) : null, person.roll(3)),
  moveCommand: (person) =>
    commandTree.move(person.choose(Command), 'command', person.choose(CommandGroup), 1 + person.roll(4)),
  moveCommandGroup: (person) =>
    commandTree.move(person.choose(CommandGroup), 'group', '', 1 + person.roll(4)),
} satisfies Record<string, (person: RandomPerson, chosen: Chosen) => void>;

export type Act = keyof typeof ACTS;

export class RandomPerson {
  /** What was done, for whoever looks into a failure. */
  readonly steps: string[] = [];
  /** The account of each record that was made. */
  readonly made = new Map<string, string>();
  readonly deleted = new Set<string>();
  /** Addresses, passwords and ports that were changed, and must not come back. Each is there once. */
  readonly replaced = new Set<string>();
  /** The record that each address and each password was entered for. */
  readonly entered = new Map<string, string>();
  /** Part of whatever is entered next. */
  count = 200;
  private account = '';

  /**
   * `roll` must give a whole number from 0 up to but not including `sides`, as it is used as an
   * index. A `roll` that repeats its numbers repeats the choices. `habits` limits what `act` picks
   * from, and an act listed twice comes up twice as often; `begin` ignores it.
   */
  constructor(
    readonly roll: (sides: number) => number,
    private readonly habits = Object.keys(ACTS) as Act[],
  ) {}

  /** Fills an empty installation with something to work on. */
  begin(account = ''): void {
    this.account = account;
    // One round per letter, so two rounds of eight acts, and the count goes from 200 to 216.
    // Logins, proxies and groups come before the hosts, and hosts before the two acts that tie
    // them to a login or a proxy.
    for (const _ of 'ab') {
      for (const act of [
        'addLogin',
        'addProxy',
        'addGroup',
        'addCommandGroup',
        'addHost',
        'addHost',
      ] as const)
        this.do(act);
      for (const act of ['shareLogin', 'useProxy'] as const) this.do(act);
    }
  }

  /** Something or other, on an installation where this account is signed in. */
  act(account = ''): void {
    this.account = account;
    this.do(this.habits[this.roll(this.habits.length)] as Act);
  }

  private do(act: Act): void {
    // Goes up before anything else, also for acts that are then refused, so no two acts share an
    // id or a text.
    this.count += 1;
    // All four are drawn for every act, needed or not. Drawing fewer would shift the later rolls
    // and change what a known sequence of rolls does.
    const [host, group, credential, way] = [Terminal, TermGroup, TerminalCredential, SavedProxy].map(
      (entity) => this.choose(entity),
    ) as [string, string, string, string];
    this.steps.push(`  ${act} ${this.count}: ${host} ${group} ${credential} ${way}`);
    try {
      ACTS[act](this, { host, group, credential, way });
    } catch (error) {
      // Such as a group that is to go into itself.
      if (!(error instanceof Refusal)) throw error;
      // A refusal is an ordinary outcome and stays in the log under its act. Any other error is
      // thrown on and ends the run.
      this.steps.push(`  ${error.message}`);
    }
  }

  choose(entity: Entity): string {
    // Sorted, so that the choice depends on the roll and not on the order in which the database
    // returns its rows.
    const ids = (all(entity) as { id: string }[]).map(({ id }) => id).toSorted();
    return ids[this.roll(ids.length)] ?? '';
  }

  /** What is put into something of another account belongs to that one. */
  make(kind: string, holder: string | undefined, save: (id: string, text: string) => void): void {
    const id = `${kind}${this.count}`;
    // Saving comes first: if it is refused, the error skips the notes below, and nothing is listed
    // that doesn't exist.
    save(id, `${this.count}`);
    // A host put into a group of account "a" is noted for "a", even while "b" is signed in.
    // Without a known holder the current account counts.
    this.made.set(id, this.made.get(holder ?? '') ?? this.account);
    this.entered.set(`${this.count}`, id).set(`of ${this.count}`, id);
  }

  delete(ids: string[], work: () => void): void {
    // Runs first, so a refused deletion leaves the ids out of `deleted`.
    work();
    for (const id of ids) this.deleted.add(id);
  }

  enter(id: string): string {
    // Noted before the text is saved, so `entered` also holds texts whose change was refused.
    this.entered.set(`new ${this.count}`, id);
    return `new ${this.count}`;
  }

  change(id: string, fields: Partial<HostFields>): void {
    // The host comes with its group as an object, while an update takes a `groupId`. The id is
    // filled in again, so a change of other fields leaves the host where it is; `fields` comes
    // last and wins.
    const { group, ...host } = getHost(id);
    updateHost(id, { ...host, groupId: group?.id ?? '', ...fields });
    // `host.host` is still the address from before the update. Changes that bring no new address,
    // such as `useProxy`, add nothing.
    if (fields.host) this.replaced.add(host.host);
  }
}
