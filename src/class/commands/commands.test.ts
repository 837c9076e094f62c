/*
 * Runs the command and group services against handles that are opened anew for each test.
 * `addTree` builds the starting tree, and `outline` prints the present one as a single line, so
 * order, numbers and nesting are compared at once. `data.queued()` shows what would go to the
 * cloud, which lets the tests check that a change and its queue entry belong together.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { requireHandle } from '../../common/common';
import { Command, CommandGroup } from '../../services/command';
import type { CommandTreeNode } from '../../types/saved_command';

let data: Handles;
beforeEach(() => {
  data = openHandles();
});
afterEach(() => data.close());

/** The whole tree with its numbers. The content of a group is in brackets. */
async function outline(): Promise<string> {
  const listed = await Command.list();
  if (!listed.ok) throw new Error(listed.error);
  // Calls itself for the children of a group, so an empty group prints as `1 g ()`.
  const line = (nodes: CommandTreeNode[]): string =>
    nodes
      .map((node) => `${node.sort} ${node.name}${node.type === 'group' ? ` (${line(node.children)})` : ''}`)
      .join(', ');
  return line(listed.data);
}

/**
 * Gives undefined for a success, so the same helper checks both outcomes.
 */
const error = async (result: Promise<{ ok: boolean; error?: string }>) => (await result).error;
/**
 * The name also serves as the id, so the tests can refer to a command as `a` without looking its
 * id up.
 */
const add = (name: string, groupId = '') => Command.add(name, `run ${name}`, groupId, name);
const addGroup = (name: string, parentId = '') => CommandGroup.add(parentId, name, name);

/** Adds `a`, a group with `b` and an inner group with `c`, and `d`. */
async function addTree(): Promise<void> {
  await add('a');
  await addGroup('g');
  await add('b', 'g');
  await addGroup('h', 'g');
  await add('c', 'h');
  await add('d');
}

test('commands and groups share one order, whatever is moved where', async () => {
  await addTree();
  expect(await outline()).toBe('1 a, 2 g (1 b, 2 h (1 c)), 3 d');
  // Each move starts from the tree that the one before it left. Indexes count from 1 and are
  // brought into range: 99 means the end and -5 the front. In the third move `a` takes place 2 in
  // `g`, which pushes `h` to 3, while `g` and `d` close the gap at the top.
  const moves: [id: string, type: 'command' | 'group', parent: string, index: number, tree: string][] = [
    ['d', 'command', '', 1, '1 d, 2 a, 3 g (1 b, 2 h (1 c))'],
    ['d', 'command', '', 99, '1 a, 2 g (1 b, 2 h (1 c)), 3 d'],
    ['a', 'command', 'g', 2, '1 g (1 b, 2 a, 3 h (1 c)), 2 d'],
    ['h', 'group', '', -5, '1 h (1 c), 2 g (1 b, 2 a), 3 d'],
    ['d', 'command', 'h', 99, '1 h (1 c, 2 d), 2 g (1 b, 2 a)'],
  ];
  for (const [id, type, parent, index, tree] of moves) {
    expect(await error(Command.move(id, type, parent, index))).toBeUndefined();
    expect(await outline()).toBe(tree);
  }
  // The queue holds the place that was really taken, 2, and not the 99 that was asked for.
  expect(data.queued().at(-1)).toEqual({
    table: 'command',
    action: 'move',
    value: {
      id: 'd',
      entityId: 'd',
      type: 'command',
      newParentId: 'h',
      newIndex: 2,
      changedAt: { groupId: expect.any(Number) },
    },
  });
  const queued = data.queued().length;
  // `d` is already second in `h`, so this succeeds but must queue nothing.
  expect(await error(Command.move('d', 'command', 'h', 2))).toBeUndefined();
  expect(data.queued()).toHaveLength(queued);
  expect(await Command.get('d')).toMatchObject({ data: { groupId: 'h', value: 'run d' } });
  expect(await CommandGroup.list()).toEqual({
    ok: true,
    data: [
      { id: 'h', name: 'h', sort: 1, children: [] },
      { id: 'g', name: 'g', sort: 2, children: [] },
    ],
  });
});

test('an edit keeps the place, unless it names another group', async () => {
  await addTree();
  await Command.update('a', 'A', 'new');
  await CommandGroup.update('g', 'G');
  expect(await outline()).toBe('1 A, 2 G (1 b, 2 h (1 c)), 3 d');
  // Naming a group moves `a` to the end of `h`, behind `c`. Then `h` itself goes to the top level
  // and becomes 3, after `g` and `d`.
  await Command.update('a', 'A', 'new', 'h');
  await CommandGroup.update('h', 'H', '');
  expect(await outline()).toBe('1 G (1 b), 2 d, 3 H (1 c, 2 A)');
  expect(data.queued().slice(-2)).toMatchObject([
    { table: 'command', action: 'update', value: { id: 'a', name: 'A', value: 'new', groupId: 'h' } },
    { table: 'command_group', action: 'update', value: { id: 'h', name: 'H', parentId: '' } },
  ]);
});

test('a deleted group takes along all that is below it', async () => {
  await addTree();
  await CommandGroup.delete('g');
  await Command.delete('a');
  expect(await outline()).toBe('1 d');
  const client = requireHandle('dataSource').$client;
  // Reads the table directly, because a position left behind by a deleted entry might not show in
  // the outline.
  expect(client.prepare('SELECT entity_id FROM command_sorts').pluck().all()).toEqual(['d']);
  expect(
    data
      .queued()
      .map(({ action, value }) => `${action} ${value.id}`)
      .slice(-2),
  ).toEqual(['delete g', 'delete a']);
});

test('what cannot be done is said and leaves the tree as it was', async () => {
  await addTree();
  // Leaves the command `d` without a position, so that the cases below can reach the refusal for a
  // missing one.
  requireHandle('dataSource').$client.exec(`DELETE FROM command_sorts WHERE entity_id = 'd'`);
  const before = [await outline(), data.queued()];
  const ring = '不能将分组移动到自身或其子分组下';
  // All these calls start while the list is being built; the loop below only collects their
  // answers. Adding `g` again under `h` must fail like a move, because `h` lies inside `g`.
  const cases: [Promise<{ ok: boolean; error?: string }>, string][] = [
    [Command.add('', ''), '请输入名称'],
    [Command.add('new', ''), '请输入命令'],
    [Command.add('new', 'run', 'none'), '此分组已不存在'],
    [Command.update('none', 'new', 'run'), '此命令已不存在'],
    [Command.update('d', 'new', 'run'), '排序记录不存在'],
    [Command.delete('none'), '此命令已不存在'],
    [Command.delete('d'), '排序记录不存在'],
    [Command.move('a', 'group', '', 1), '排序记录不存在'],
    [Command.move('a', 'command', 'none', 1), '此分组已不存在'],
    [Command.move('g', 'group', 'h', 1), ring],
    [CommandGroup.add('', ''), '请输入分组名称'],
    [CommandGroup.add('none', 'new'), '父级分组不存在'],
    [CommandGroup.add('h', 'g again', 'g'), ring],
    [CommandGroup.update('g', 'g', 'g'), ring],
    [CommandGroup.update('none', 'new', ''), '此分组已不存在'],
    [CommandGroup.delete('none'), '此分组已不存在'],
  ];
  for (const [result, message] of cases) expect(await error(result)).toBe(message);
  expect([await outline(), data.queued()]).toEqual(before);
});

test('what comes twice from another device has one place, and is not sent back', async () => {
  await CommandGroup.add('', 'g', 'g', true);
  await Command.add('a', 'run', '', 'a', true);
  await Command.add('b', 'run', '', 'b', true);
  // The same id again replaces the name but keeps place 2. The next call names another group, so
  // `a` moves into `g` and `b` goes up to 2.
  await Command.add('a again', 'run', '', 'a', true);
  expect(await outline()).toBe('1 g (), 2 a again, 3 b');
  await Command.add('a', 'run', 'g', 'a', true);
  expect(await outline()).toBe('1 g (1 a), 2 b');
  expect(data.queued()).toEqual([]);
});

test('on a full disk a command is saved with its place in the cloud queue, or not at all', async () => {
  const { $client } = requireHandle('dataSource');
  const answers = new Set<string | undefined>();
  for (let room = 0; room < 12; room++) {
    // Leaves no free pages in the file, so the limit set next allows exactly `room` more pages
    // than are in use.
    $client.exec('VACUUM');
    $client.pragma(`max_page_count = ${Number($client.pragma('page_count', { simple: true })) + room}`);
    answers.add(await error(Command.add(`with ${room}`, 'x'.repeat(9000), '')));
    const count = (table: string) => $client.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
    // Must hold after a failure as well as after a success, since a command without its queue
    // entry would never reach other devices.
    expect(count('cloud_sync')).toBe(count('commands'));
  }
  // A set keeps the order of first arrival, so this shows that the disk was full at first and had
  // enough room later.
  expect([...answers]).toEqual(['磁盘空间不足，请腾出空间后重试', undefined]);
});
