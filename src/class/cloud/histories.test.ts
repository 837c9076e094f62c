/*
 * Plays random histories on several simulated devices against a cloud service that runs inside the
 * test, then checks that the devices agree. A seed feeds the dice, which pick the device and its
 * next step, and the steps taken become the message of a failing assertion. The helpers that read
 * records take no device, so they have to run inside `device.do`. Devices may differ while a
 * history runs, so the comparisons wait until `syncAll` has carried the last changes around.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { CloudService } from '../../../test/peers/cloud_service';
import { dice } from '../../../test/peers/dice';
import { Installation } from '../../../test/peers/installation';
import { type Act, all, RandomPerson } from '../../../test/peers/random_person';
import { buildSettings } from '../../common/build_settings';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import { Command, CommandGroup, CommandSort } from '../../entity/command';
import { SavedProxy } from '../../entity/proxy';
import { TermGroup } from '../../entity/term_group';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import { HostAuth, HostRoute } from '../../types/saved_host';
import { deleteHost } from '../hosts/hosts';

let service: CloudService;
let devices: Installation[];

// The service has to listen before anyone signs in, because its address goes into
// `buildSettings.api` first.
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

/**
 * Fits the rows of hosts, groups and command places alike. Where a row has an `entityId`, that is
 * listed instead of the row's own `id`.
 */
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
  // Sorting before grouping puts every list in its shown order. The sort numbers stay out of the
  // result, so devices may number differently: `a` with sort 5 and `b` with sort 2, both without a
  // group, give `hosts in top: b a`.
  for (const { id, entityId, groupId, parentId } of rows.toSorted((one, other) => one.sort - other.sort)) {
    // `||` and not `??`, so that an empty string counts as the top just as null does.
    const holder = groupId || parentId || 'top';
    lists.set(holder, [...(lists.get(holder) ?? []), entityId ?? id]);
  }
  return [...lists].map(([holder, ids]) => `${name} in ${holder}: ${ids.join(' ')}`);
}

/** Each record with what was entered for it. */
const entries = (): [id: string, value: string][] =>
  [
    ...all(Terminal).map(({ id, host }): [string, string] => [id, host]),
    ...all(TerminalCredential).map(({ id, pass }): [string, string] => [id, pass]),
    ...all(SavedProxy).map(({ id, port }): [string, string] => [id, `${port}`]),
    ...[TermGroup, Command, CommandGroup].flatMap((entity) =>
      all(entity).map(({ id, name }): [string, string] => [id, name]),
    ),
  ].toSorted(([one], [other]) => one.localeCompare(other));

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

/** Each history makes hundreds of syncs, on a machine that may be busy. */
const TIMEOUT_MS = 120_000;

/** Mostly moves, within the lists and between them. */
const SORTING: Act[] = [
  ...(['addHost', 'addGroup', 'addCommand', 'addCommandGroup'] as const),
  ...(['deleteHost', 'deleteGroup', 'deleteCommandGroup'] as const),
  ...(['moveHost', 'moveHost', 'moveHost', 'moveCommand', 'moveCommand', 'moveCommand'] as const),
  ...(['moveGroup', 'moveGroup', 'moveCommandGroup', 'moveCommandGroup'] as const),
];

/** These acts delete nothing and move nothing. */
const EDITING: Act[] = ['changeAddress', 'changeLogin', 'shareLogin'];

async function syncAll(): Promise<void> {
  // One round isn't enough: what the last device pushes reaches the first one in the next round,
  // and a pull may itself queue changes that have to go out again.
  for (let round = 0; round < 4; round++) {
    for (const device of devices) {
      await device.pull();
      await device.push();
    }
  }
}

// Each row is a seed, a number of steps and the acts to choose from; undefined leaves that choice
// to `RandomPerson`.
test.each([
  [125, 90, undefined],
  [157, 120, undefined],
  [1068, 130, undefined],
  [53009, 84, undefined],
  [72040, 120, undefined],
  [1035, 132, undefined],
  [4025, 60, undefined],
  [4158, 60, undefined],
  [20184, 96, undefined],
  [1021551, 70, undefined],
  [1, 90, SORTING],
])(
  'three devices that tidy up apart end alike, and nothing is lost that nobody deleted (%i)',
  async (seed, length, habits) => {
    // The loop and the person draw from the same dice, so one roll more or less anywhere changes
    // the rest of the history for that seed.
    const roll = dice(seed);
    const person = new RandomPerson(roll, habits);
    const { steps, made, deleted, replaced } = person;
    devices[0]?.do(() => person.begin());
    // The first device pushes its records before the others pull, so one round gives all three the
    // same start.
    for (const device of devices) {
      await device.pull();
      await device.push();
    }
    for (let step = 0; step < length; step++) {
      const at = roll(3);
      const device = devices[at] as Installation;
      // 0 pulls, 1 pushes, 2 does both in that order, and a higher roll lets the person act
      // without any sync.
      const action = roll(8);
      steps.push(`${at}: ${['pull', 'push', 'sync'][action] ?? ''}`);
      if (action === 0 || action === 2) await device.pull();
      if (action === 1 || action === 2) await device.push();
      if (action > 2) device.do(() => person.act());
    }
    await syncAll();
    const [office, laptop, home] = devices.map((device) => device.do(saved));
    expect(laptop, steps.join('\n')).toEqual(office);
    expect(home, steps.join('\n')).toEqual(office);
    // The devices have just been found equal, so from here on it is enough to look at the first
    // one.
    const now = devices[0]?.do(() => entries().map(([, value]) => value));
    expect(
      now?.filter((value) => replaced.has(value)),
      steps.join('\n'),
    ).toEqual([]);
    const ids = new Set(devices[0]?.do(() => entries().map(([id]) => id)));
    expect(
      [...made.keys()].filter((id) => !deleted.has(id) && !ids.has(id)),
      steps.join('\n'),
    ).toEqual([]);
    // A login or proxy may be deleted on one device while a host on another starts to use it. No
    // host may end up referring to one that is gone.
    const broken = devices[0]?.do(() =>
      all(Terminal).filter(
        (host) =>
          (host.auType === HostAuth.credential && !ids.has(host.credentialId)) ||
          (host.proxyType === HostRoute.proxy && !ids.has(host.proxyId)),
      ),
    );
    expect(broken, steps.join('\n')).toEqual([]);
    // `forgetDeleted` keeps the notes of a record while its changes wait to be sent, so this holds
    // only after everything has been synced.
    const noted = devices.flatMap((device) => device.do(() => all(CloudSyncNote)));
    const left = noted.filter(({ kind, extId }) => kind === 'ages' && !ids.has(extId));
    expect(left, steps.join('\n')).toEqual([]);
  },
  TIMEOUT_MS,
);

test.each([7, 11])(
  'three devices that only edit end with the newest of each (%i)',
  async (seed) => {
    const roll = dice(seed);
    const person = new RandomPerson(roll, EDITING);
    devices[0]?.do(() => person.begin());
    await syncAll();
    // Only `Date` is faked; real timers keep running for the requests to the service.
    vi.useFakeTimers({ toFake: ['Date'] });
    try {
      for (let step = 0; step < 60; step++) {
        // A second passes before each step, so no two edits share a moment and the newest one is
        // never in doubt.
        vi.setSystemTime(Date.now() + 1000);
        const device = devices[roll(3)] as Installation;
        const action = roll(8);
        if (action === 0) await device.pull();
        else if (action === 1) await device.push();
        else device.do(() => person.act());
      }
      await syncAll();
    } finally {
      vi.useRealTimers();
    }
    const edits = [...person.entered].filter(([text]) => text.startsWith('new'));
    // A later pair replaces an earlier one with the same id, so this relies on `entered` keeping
    // the order of entry: `new1` for a, `new2` for b and `new3` for a leave a with `new3` and b
    // with `new2`.
    const newest = Object.fromEntries(edits.map(([text, id]) => [id, text]));
    for (const device of devices)
      expect(Object.fromEntries(device.do(entries)), person.steps.join('\n')).toMatchObject(newest);
  },
  TIMEOUT_MS,
);

test.each([7, 28, 44])(
  'a server that was deleted after its last change is gone from all three devices (%i)',
  async (seed) => {
    const roll = dice(seed);
    const steps: string[] = [];
    const deleted = new Set<string>();
    const person = new RandomPerson(roll, ['addHost']);
    devices[0]?.do(() => {
      for (let count = 0; count < 8; count++) person.act();
    });
    await syncAll();
    for (let step = 0; step < 60; step++) {
      const at = roll(3);
      const device = devices[at] as Installation;
      const action = roll(8);
      if (action === 0) await device.pull();
      else if (action === 1) await device.push();
      // Stays empty for a pull or a push, and the loop then goes on to the next step.
      const id = action > 1 ? device.do(() => person.choose(Terminal)) : '';
      steps.push(`${at}: ${['pull', 'push'][action] ?? (action < 4 ? 'delete' : 'change')} ${id}`);
      if (!id) continue;
      if (action < 4) {
        device.do(() => deleteHost(id));
        deleted.add(id);
      } else {
        device.do(() => person.change(id, { remark: `${step}` }));
        // Only the last act on a host counts. If one device deletes it at step 5 and another that
        // still has it changes it at step 9, it may come back, so it is no longer expected to be
        // gone.
        deleted.delete(id);
      }
    }
    await syncAll();
    const left = devices.map((device) => device.do(() => all(Terminal).map(({ id }) => id)).toSorted());
    expect(
      left.flat().filter((id) => deleted.has(id)),
      steps.join('\n'),
    ).toEqual([]);
    expect(left[1], steps.join('\n')).toEqual(left[0]);
    expect(left[2], steps.join('\n')).toEqual(left[0]);
  },
  TIMEOUT_MS,
);

test.each([
  [214, 80],
  [222, 100],
  [288, 60],
])(
  'devices that change between two accounts give nothing of one to the other, and lose nothing of either (%i)',
  async (seed, length) => {
    const roll = dice(seed);
    const person = new RandomPerson(roll);
    const { steps, made, deleted, entered } = person;
    // Has to match the account that each device is signed in to, because the log and `person.act`
    // read it. During the history, accounts are therefore changed through `signIn` alone.
    const accounts = devices.map(() => 'ada');
    const signIn = async (at: number, account: string) => {
      accounts[at] = account;
      await devices[at]?.signIn(account);
    };
    devices[0]?.do(() => person.begin('ada'));
    await syncAll();
    // Two edits at the same moment would end differently from run to run.
    vi.useFakeTimers({ toFake: ['Date'] });
    // Runs when an assertion fails too, so the fake clock can't leak into the next test.
    onTestFinished(() => void vi.useRealTimers());
    for (let step = 0; step < length; step++) {
      vi.setSystemTime(Date.now() + 1000);
      const at = roll(3);
      const device = devices[at] as Installation;
      const action = roll(10);
      steps.push(`${at} as ${accounts[at]}: ${['pull', 'push', 'sync', 'sign in'][action] ?? ''}`);
      if (action === 0 || action === 2) await device.pull();
      if (action === 1 || action === 2) await device.push();
      // The roll may name the account that the device already has, so signing in again without a
      // change is covered as well.
      if (action === 3) await signIn(at, roll(2) ? 'ada' : 'bob');
      if (action > 3) device.do(() => person.act(accounts[at]));
    }
    // Each account is visited twice, so the second visit shows whether its records have survived
    // the stay in the other one.
    for (const account of ['ada', 'bob', 'ada', 'bob']) {
      for (const at of devices.keys()) await signIn(at, account);
      await syncAll();
      const its = () => entries().filter(([id]) => made.get(id) === account);
      const [office, laptop, home] = devices.map((device) => device.do(its));
      expect(laptop, steps.join('\n')).toEqual(office);
      expect(home, steps.join('\n')).toEqual(office);
      const ids = new Set(office?.map(([id]) => id));
      const lost = [...made].filter(([id, its]) => its === account && !deleted.has(id) && !ids.has(id));
      expect(lost, steps.join('\n')).toEqual([]);
      // The text is looked for with its quotes, so that `new1` isn't found inside `new12`.
      const sent = JSON.stringify(service.changesOf(account).map(({ Value }) => JSON.parse(Value)));
      const strange = [...entered].filter(
        ([text, id]) => made.get(id) !== account && sent.includes(`"${text}"`),
      );
      expect(strange, steps.join('\n')).toEqual([]);
    }
  },
  TIMEOUT_MS,
);
