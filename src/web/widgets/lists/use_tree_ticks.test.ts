/*
 * Checks what toggling a row in a tree does to the set of ticked keys, and what the box of `room`
 * shows afterwards. `press` makes a new set and new ticks for each case, so no case sees the ticks
 * of another, while the rows themselves are shared.
 */
import { expect, test } from 'vitest';
import { ref } from 'vue';
import { useTreeTicks } from './use_tree_ticks';

interface Row {
  key: string;
  children?: Row[];
  disabled?: boolean;
  tickable?: boolean;
}

const host = (key: string, more: Partial<Row> = {}): Row => ({ key, ...more });
const gone = host('gone', { disabled: true });
const inner: Row = { key: 'inner', children: [host('b'), gone] };
const room: Row = { key: 'room', children: [host('a'), inner] };
const local: Row = {
  key: 'local',
  tickable: false,
  children: [host('note', { tickable: false }), host('sh')],
};
const closed: Row = { key: 'closed', children: [host('off', { disabled: true })] };
const rows = [room, local, closed];
/**
 * The groups around a row, which lose their ticks when it is unticked: with `room a inner b`
 * ticked, a press on `b` leaves only `a`. Rows at the top have no entry and get an empty list.
 */
const above: Record<string, Row[]> = { a: [room], inner: [room], b: [inner, room], sh: [local] };

function press(start: string[], row: Row, membersOnly: boolean, disabled = false) {
  const checkedKeys = ref<Set<string> | undefined>(new Set(start));
  const ticks = useTreeTicks<Row>({
    nodes: () => rows,
    checkedKeys,
    membersOnly: () => membersOnly,
    disabled: () => disabled,
  });
  ticks.toggle(row, above[row.key] ?? []);
  // A set keeps the order of insertion, and the expected strings rely on it: `a` added to a set
  // that holds `b` gives 'b a'.
  return { keys: [...(checkedKeys.value ?? [])].join(' '), boxOf: (one: Row) => ticks.stateOf(one).checked };
}

// No row has the key `hidden`, so unticking `room` can't reach it.
test.each<[string, string[], Row, boolean, string, unknown]>([
  ['a group takes all of it along', [], room, false, 'room a inner b', true],
  ['and loses its tick with one of them', ['room', 'a', 'inner', 'b'], host('b'), false, 'a', 'mixed'],
  ['members alone never tick their group', ['a', 'inner'], host('b'), false, 'a inner b', 'mixed'],
  ['a group that sums up is full without what is disabled', ['a'], host('b'), true, 'a b', true],
  ['it ticks what is left', ['b'], room, true, 'b a', true],
  ['and unticks all, but nothing that a search hides', ['a', 'b', 'hidden'], room, true, 'hidden', false],
  ['a disabled row stays as it is', ['gone'], gone, true, 'gone', 'mixed'],
  ['a row without a box takes no tick', [], local, true, '', false],
  ['nor does a group in which none can be taken', [], closed, true, '', false],
])('%s', (_, start, pressed, membersOnly, keys, roomBox) => {
  const after = press(start, pressed, membersOnly);
  expect(after.keys).toBe(keys);
  expect(after.boxOf(room)).toBe(roomBox);
});

test('while the tree is disabled nothing changes', () => {
  expect(press(['a'], room, true, true).keys).toBe('a');
});
