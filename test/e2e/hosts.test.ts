/*
 * Starts the program twice on one display, each time with a home folder of its own, and carries a
 * full set of hosts, groups, proxies and shared logins from the first to the second. Both runs
 * answer their file dialogs with the same path in the shared temporary folder, so the second one
 * imports what the first one exported. The lists read before and after are compared as text. After
 * that the second program is flooded with moves to check the numbering of its lists.
 */
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { removeFolder } from '../remove_folder';
import { answerFileDialogs } from './desktop_dialog';
import { type Display, openDisplay, type Program, startProgram } from './program';

let display: Display;
let folder: string;
beforeAll(async () => {
  display = await openDisplay();
  folder = mkdtempSync(join(tmpdir(), 'kv-hosts-'));
});
afterAll(() => {
  display.close();
  removeFolder(folder);
});

/** Each name is an installation with its own data folder. */
function start(name: string): Promise<Program> {
  const home = join(folder, name);
  mkdirSync(home, { recursive: true });
  const env = answerFileDialogs(folder, `echo '${folder}/hosts.json'`);
  return startProgram({ home, display, env });
}

/**
 * The lists are read inside the page. A failed read throws there, so it can't pass for an empty
 * list here.
 */
const listHosts = (program: Program) =>
  program.page.evaluate(async () => {
    const [hosts, groups] = [await window.terminal.flatList(), await window.termGroup.flatList()];
    if (!hosts.ok || !groups.ok) throw new Error('The lists cannot be read.');
    return { hosts: hosts.data, groups: groups.data };
  });

test('500 hosts in nested groups move to another installation with every field', async () => {
  const first = await start('first');
  await first.page.evaluate(async () => {
    const need = async (call: Promise<{ ok: boolean; error?: string }>) => {
      const { ok, error } = await call;
      if (!ok) throw new Error(error);
    };
    await need(window.proxy.add('办公室', 'proxy', 1080, 2, 'me', '密码', 'proxy'));
    await need(window.terminalCredential.add('shared', 0, 'deploy', 'between us', '', '', 'shared'));
    await need(window.command.add('列表', 'ls -l\ndf -h'));
    // One after another, because each group names the one before it as its parent: g0 has none, g1
    // lies in g0, and so on down to g19.
    for (let group = 0; group < 20; group++) {
      await need(window.termGroup.add(group ? `g${group - 1}` : '', `组 ${group}`, `g${group}`));
    }
    // Hosts spread over 21 places: index 0 and 21 have no group, 1 and 22 go to g0, 20 goes to
    // g19.
    await Promise.all(
      Array.from({ length: 500 }, (_, index) =>
        need(
          window.terminal.add(
            {
              ...{ name: `主机 ${index}`, host: `10.0.0.${index}`, port: 22, osType: 0, user: 'root' },
              ...{ auType: index % 3, pass: `p${index}`, privateKey: `k${index}`, credentialId: 'shared' },
              ...{ proxyType: index % 2, proxyId: 'proxy', remark: `"${index}"\n`, homeDir: '/srv' },
              groupId: index % 21 ? `g${(index % 21) - 1}` : '',
            },
            `h${index}`,
          ),
        ),
      ),
    );
  });
  expect(await first.page.evaluate(() => window.terminal.exportFile())).toEqual({ ok: true, data: null });
  const before = await listHosts(first);
  await first.stop();

  const second = await start('second');
  const imported = await second.page.evaluate(() => window.terminal.importFile(0));
  expect(imported.ok && imported.data.filter((host) => host.status)).toHaveLength(500);
  const after = await listHosts(second);
  // JSON.stringify leaves out a key whose value is undefined, so fields ending in _time don't
  // count. The order of the rows does.
  const carried = ({ hosts, groups }: typeof before) =>
    JSON.stringify([hosts, groups], (name, value) => (/_time$/.test(name) ? undefined : value));
  expect(carried(after)).toBe(carried(before));
  // In latin1 each byte becomes one character, so plain ASCII secrets can be searched for in a
  // binary file.
  const database = readFileSync(join(second.dataDir, 'db/app.db'), 'latin1');
  for (const secret of ['p499', 'k498', 'between us']) expect(database).not.toContain(secret);

  // Hundreds of moves at once leave every list counted 1 to n.
  await second.page.evaluate(() =>
    Promise.all(
      Array.from({ length: 300 }, (_, index) =>
        window.terminal.reorderOrMove(`h${index}`, `g${index % 7}`, index % 5),
      ),
    ),
  );
  const lists = new Map<string | null, number[]>();
  for (const { group_id, sort } of (await listHosts(second)).hosts)
    lists.set(group_id, [...(lists.get(group_id) ?? []), sort]);
  // A list of three must read 1, 2, 3 once sorted; a number given twice or left out fails.
  for (const sorts of lists.values())
    expect(sorts.sort((one, other) => one - other)).toEqual(sorts.map((_, index) => index + 1));
  await second.stop();
});
