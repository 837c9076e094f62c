/*
 * Tests the tree of split panes in a tab, along with the geometry, divider and drop calculations
 * that go with it. Most cases build a tab from a list of splits, act on it, and compare a drawing
 * of the tree, which shows order, nesting, weights and focus in one string. Pane ids are made by
 * the store, so a map gives them letters for the drawings. All tests share one store, and a
 * counter keeps their tabs apart.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test } from 'vitest';
import { usePaneLayoutTree } from './pane_layout_tree';
import { dropPosition } from './panes/drop_position';
import { computeLayoutGeometry, moveDivider } from './panes/geometry';
import type { PaneNode, SplitDirection } from './panes/pane_tree';

setActivePinia(createPinia());
const tree = usePaneLayoutTree();
let tabs = 0;
const names = new Map<string, string>();

/** Opens a tab whose panes get the letters in the order in which they were split off. */
function openTab(splits: [from: string, direction: SplitDirection][] = [], letters = 'abcdefgh') {
  const id = `tab ${tabs++}`;
  // The first pane comes with the layout and gets the first letter; each split adds the next. So
  // splitting a twice makes b and then c, with c standing between a and b.
  const ids = [tree.ensureLayout(id).focusedPaneId];
  const pane = (name: string) => ids[letters.indexOf(name)] ?? '';
  // A refused split still takes up a letter, so later letters don't shift and the drawing shows
  // the mistake.
  for (const [from, direction] of splits) ids.push(tree.splitPane(id, pane(from), direction) ?? 'refused');
  for (const [at, paneId] of ids.entries()) names.set(paneId, letters[at] ?? '');
  return { id, pane };
}

/** Rows as (a | b), columns as (a / b), each pane with its weight, and the focused one in brackets. */
function draw(tabId: string): string {
  const layout = tree.getLayout(tabId);
  const write = (node: PaneNode): string => {
    if (node.kind === 'leaf') {
      const name = names.get(node.paneId);
      return node.paneId === layout?.focusedPaneId ? `[${name}]` : `${name}`;
    }
    const children = node.children.map((child) => `${write(child)}${child.weight}`);
    return `(${children.join(node.direction === 'row' ? ' | ' : ' / ')})`;
  };
  return layout ? write(layout.root) : '';
}

const row = (from: string): [string, SplitDirection] => [from, 'row'];
const column = (from: string): [string, SplitDirection] => [from, 'column'];
/**
 * Grows from (a | b) over ((a / c) | b) to ((a / (c | d)) | b). These three levels of branches are
 * the deepest nesting the tree allows.
 */
const nested = [row('a'), column('a'), row('c')];

// Each case has a title, splits, an action, its result and the drawing afterwards. A removed pane
// leaves its weight to a neighbour, and a new one takes half of its target's. Moving a to the
// right of b in (a1 | b0.5 | c0.5) thus first makes b 1.5, then gives both 0.75. In the last case
// the size is that of the whole tab: at 720 wide, pane a has 360 and its halves 180 each, while
// 700 would leave only 175.
test.each<
  [string, [string, SplitDirection][], (tab: ReturnType<typeof openTab>) => unknown, unknown, string]
>([
  ['a split pane gives half of its room', [row('a'), row('a')], () => 0, 0, '(a0.5 | [c]0.5 | b1)'],
  ['a split the other way nests', [row('a'), column('b')], () => 0, 0, '(a1 | (b1 / [c]1)1)'],
  ['the only pane stays', [], (tab) => tree.removePane(tab.id, tab.pane('a')), false, '[a]'],
  [
    'the last pane of two leaves its room to the other',
    [row('a')],
    (tab) => tree.removePane(tab.id, tab.pane('b')),
    true,
    '[a]',
  ],
  [
    'a branch with one pane left disappears, and the pane takes its room',
    [row('a'), row('a'), column('b')],
    (tab) => tree.removePane(tab.id, tab.pane('b')),
    true,
    '(a0.5 | c0.5 | [d]1)',
  ],
  [
    'panes that trade places leave the sizes as they are',
    [row('a'), row('a')],
    (tab) => tree.swapPanes(tab.id, tab.pane('a'), tab.pane('b')),
    true,
    '(b0.5 | [c]0.5 | a1)',
  ],
  [
    'a pane that is there already does not move',
    [row('a')],
    (tab) => tree.movePane(tab.id, tab.pane('b'), tab.pane('a'), 'right'),
    false,
    '(a1 | [b]1)',
  ],
  [
    'a pane moves past its neighbour',
    [row('a'), row('b')],
    (tab) => tree.movePane(tab.id, tab.pane('a'), tab.pane('b'), 'right'),
    true,
    '(b0.75 | [a]0.75 | c0.5)',
  ],
  [
    'a pane moves below another one',
    [row('a'), row('b')],
    (tab) => tree.movePane(tab.id, tab.pane('a'), tab.pane('c'), 'bottom'),
    true,
    '(b1.5 | (c1 / [a]1)0.5)',
  ],
  [
    'a move that nests too deep leaves everything as it was',
    [...nested, row('b')],
    (tab) => tree.movePane(tab.id, tab.pane('b'), tab.pane('c'), 'top'),
    false,
    '((a1 / (c1 | d1)1)1 | b0.5 | [e]0.5)',
  ],
  [
    'at the greatest depth a pane still splits along its row',
    nested,
    (tab) => tree.canSplit(tab.id, tab.pane('d'), 'row') && tree.canSplit(tab.id, tab.pane('b'), 'row'),
    true,
    '((a1 / (c1 | [d]1)1)1 | b1)',
  ],
  [
    'at the greatest depth nothing nests further, wherever it stands',
    nested,
    (tab) => tree.canSplit(tab.id, tab.pane('b'), 'column'),
    false,
    '((a1 / (c1 | [d]1)1)1 | b1)',
  ],
  [
    'a pane splits only where both halves can be used',
    [row('a')],
    (tab) => [700, 720].map((width) => tree.canSplit(tab.id, tab.pane('a'), 'row', { width, height: 400 })),
    [false, true],
    '(a1 | [b]1)',
  ],
])('%s', (_, splits, act, answer, drawn) => {
  const tab = openTab(splits);
  expect(act(tab)).toEqual(answer);
  // Drawn after the action even when that was refused, to show that a refusal leaves the tree
  // unchanged.
  expect(draw(tab.id)).toBe(drawn);
});

test('panes go to other tabs with their ids and states, up to eight in a tab', () => {
  const four = openTab([row('a'), row('b'), row('c')]);
  const five = openTab([row('A'), row('B'), row('C'), row('D')], 'ABCDE');
  // Four and five panes would make nine, one more than fits.
  expect(tree.canMergeTabs(four.id, five.id, 'row')).toBe(false);
  const alone = openTab();
  // There would be room for a fifth pane, but a tab doesn't give away its only one like this.
  expect(tree.movePaneToTab(alone.id, alone.pane('a'), four.id, 'row')).toBe(false);

  tree.setPaneStatus(five.id, five.pane('E'), 1);
  // Taking E out leaves four panes, so the merge below comes to exactly eight. E's weight of 0.125
  // goes to D, which then has 0.25.
  const leaf = tree.detachLeaf(five.id, five.pane('E'));
  if (leaf) expect([tree.adoptLeaf('new', leaf), tree.adoptLeaf(four.id, leaf)]).toEqual([true, false]);
  expect(tree.getTabStatus('new')).toBe(1);

  // The merged tab goes in as one branch beside the focused pane d, whose 0.25 is shared as 0.125
  // each. The focus comes along from the merged tab.
  expect(tree.mergeTabs(five.id, four.id, 'row')).toBe(true);
  expect(tree.getLayout(five.id)).toBeUndefined();
  expect(draw(four.id)).toBe('(a1 | b0.5 | c0.25 | d0.125 | (A1 | B0.5 | C0.25 | [D]0.25)0.125)');
  expect(tree.movePaneToTab(four.id, five.pane('A'), 'new', 'row')).toBe(true);
  expect(tree.listPaneIds('new')).toEqual([five.pane('E'), five.pane('A')]);
  // Without A the tab holds seven panes, so there is room for it to come back.
  expect(tree.canMovePaneToTab('new', five.pane('A'), four.id, 'row')).toBe(true);
});

test('a tab is connected when all its panes are, and failed as soon as one is', () => {
  const tab = openTab([row('a')]);
  const status = (name: string, next: number) => {
    tree.setPaneStatus(tab.id, tab.pane(name), next);
    return [tree.getTabStatus(tab.id), tree.hasConnectedPane(tab.id)];
  };
  // The calls run in this order, and each builds on the statuses before it. Once b has failed, the
  // tab stays failed, though a is still connected at first and then no longer is.
  expect([status('a', 1), status('b', 1), status('b', 4), status('a', 0)]).toEqual([
    [0, true],
    [1, true],
    [2, true],
    [2, false],
  ]);
});

test('the neighbour on a side is the nearest pane there, of two the upper or left one', () => {
  // Pane a stands beside b, and b above c.
  const tab = openTab([row('a'), column('b')]);
  const next = (from: string, side: 'left' | 'right' | 'up' | 'down') =>
    names.get(tree.findAdjacentPane(tab.id, tab.pane(from), side));
  // Both b and c touch the right side of a, and b wins as the upper one. Above a there is nothing,
  // which gives undefined.
  expect([
    next('a', 'right'),
    next('c', 'left'),
    next('c', 'up'),
    next('b', 'down'),
    next('a', 'up'),
  ]).toEqual(['b', 'a', 'b', 'c', undefined]);
  const layout = tree.getLayout(tab.id);
  const geometry = layout && computeLayoutGeometry(layout);
  // Places are percentages of the tab: c fills the lower right quarter. The first line runs down
  // the full height at 50, and the second starts there and spans only the right half.
  expect(geometry?.paneRects.get(tab.pane('c'))).toEqual({ left: 50, top: 50, width: 50, height: 50 });
  expect(geometry?.dividers.map(({ left, top, span }) => [left, top, span])).toEqual([
    [50, 0, 100],
    [50, 50, 50],
  ]);
});

test.each([
  ['as far as both keep their least width', 400, 90, [220, 180]],
  ['not at all between panes that are too narrow already', 340, 90, [170, 170]],
  ['by what the pointer moved', 800, -100, [300, 500]],
])('a line between two panes moves %s', (_, extent, pixels, expected) => {
  // Equal weights at 400 pixels are 200 each. Moving by 90 would leave 110 for the second pane, so
  // the line stops at 180. At 340 both have 170, which is below that already, and nothing moves.
  const weights = moveDivider([1, 1], { direction: 'row', index: 0 }, pixels, extent);
  // Only the proportions matter, so the weights are turned back into pixels before comparing.
  const total = weights.reduce((sum, weight) => sum + weight, 0);
  expect(weights.map((weight) => Math.round((weight / total) * extent))).toEqual(expected);
});

test.each([
  [10, 50, 'left'],
  [40, 40, 'center'],
  [20, 10, 'top'],
  [95, 60, 'right'],
  [-5, 50, 'left'],
])('a pane held at %i, %i of another one drops at its %s', (clientX, clientY, position) => {
  // The nearest edge wins: at 20, 10 the top is closer than the left. A point well inside, such as
  // 40, 40, means the center, and one just outside still counts for the edge it has crossed.
  expect(dropPosition({ clientX, clientY }, { left: 0, top: 0, width: 100, height: 100 })).toBe(position);
});
