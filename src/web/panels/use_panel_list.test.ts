import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { type EffectScope, effectScope, nextTick, reactive } from 'vue';
import { until } from '../../../test/peers/until';
import type { PanelLoads } from '../../types/panel';
import { usePanelList } from './use_panel_list';

const route = reactive({ meta: { screen: { name: 'panel' } } });
vi.mock('vue-router', () => ({ useRoute: () => route }));
vi.mock('../calls', () => ({}));
vi.mock('../close_console', () => ({ consolePart: () => ({}) }));
vi.mock('../open_parts', () => ({ registerOpenPart: () => () => {} }));

/** The number of saved panels. A page has ten. */
let saved: number;
const list = vi.fn(async (_group: string, page: number, size: number, _search: string) => {
  const ids = Array.from({ length: saved }, (_, at) => ({ id: String(at + 1) }));
  return { ok: true, data: { panels: ids.slice((page - 1) * size, page * size), total: saved } };
});
const startSyncLoads = vi.fn();
const stopSyncLoads = vi.fn();
let tell: (answers: PanelLoads[]) => void;
const panel_loads_callbacks = {
  on: (listener: typeof tell) => {
    tell = listener;
    return () => {};
  },
};
const panel_console_callbacks = { on: () => {} };
const panel = { list, startSyncLoads, stopSyncLoads };
vi.stubGlobal('window', { panel, panel_loads_callbacks, panel_console_callbacks });

let scope: EffectScope;
beforeEach(() => {
  scope?.stop();
  vi.clearAllMocks();
  setActivePinia(createPinia());
  route.meta.screen.name = 'panel';
  scope = effectScope();
});

async function open(count: number) {
  saved = count;
  const panels = scope.run(usePanelList);
  if (!panels) throw new Error('The scope has ended.');
  await until(() => expect(panels.panels.value).toBeDefined());
  return panels;
}

test('the loads are watched while the list or a console is on screen', async () => {
  const panels = await open(2);
  expect(startSyncLoads.mock.lastCall).toEqual([['1', '2']]);
  route.meta.screen.name = 'terminal';
  await nextTick();
  expect(stopSyncLoads).toHaveBeenCalledOnce();
  // An answer that comes too late doesn't start reading loads again.
  await panels.reload();
  expect(startSyncLoads).toHaveBeenCalledOnce();
  route.meta.screen.name = 'panel';
  await until(() => expect(startSyncLoads).toHaveBeenCalledTimes(2));
  saved = 0;
  await panels.reload();
  expect(stopSyncLoads).toHaveBeenCalledTimes(3);
});

test('a page that has become empty gives way to the last one, and a search begins with the first', async () => {
  const panels = await open(21);
  panels.query.pageIndex = 3;
  await panels.reload();
  expect(panels.panels.value).toEqual([{ id: '21' }]);
  saved = 20;
  await panels.reload();
  expect(panels.query.pageIndex).toBe(2);
  expect(panels.panels.value).toHaveLength(10);
  panels.query.search = 'a';
  await panels.reload();
  expect(list.mock.lastCall).toEqual(['', 1, 10, 'a']);
});

test('a card keeps the last word of its panel, and only a newer list replaces a list', async () => {
  const panels = await open(2);
  tell([{ id: '1', status: 'error', message: 'no', code: 'PANEL_REQUEST_FAILED' }]);
  tell([{ id: '2', status: 'success', message: '' }]);
  expect([...panels.loads.value.keys()]).toEqual(['1', '2']);
  let answerLate = () => {};
  list.mockImplementationOnce(
    () =>
      new Promise((answer) => {
        answerLate = () => answer({ ok: true, data: { panels: [], total: 0 } });
      }),
  );
  const first = panels.reload();
  await panels.reload();
  answerLate();
  await first;
  expect(panels.panels.value).toHaveLength(2);
  expect(panels.loads.value.size).toBe(0);
});
