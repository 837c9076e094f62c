/*
 * Checks how the terminal store names tabs, and which server and tab show after others close. Each
 * test gets a fresh Pinia and drives the store together with the pane layouts; the translations
 * alone are replaced. Their language is a ref, so a change of it reaches the store's watcher. It
 * isn't set back, so the tests after the first run in English.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { nextTick, ref } from 'vue';
import { usePaneLayoutTree } from './pane_layout_tree';
import { TabType, useTerminalStore } from './terminal';

const language = ref('zh');
vi.mock('../locales', () => ({
  t(path: string, { label, number }: Record<string, unknown> = {}) {
    const isEnglish = language.value === 'en';
    // English has a blank before the number and Chinese has none, so the store must read both
    // "Terminal 8" and "终端8" back as 8.
    if (label) return isEnglish ? `${label} ${number}` : `${label}${number}`;
    return (isEnglish ? ['Files', 'Terminal'] : ['文件', '终端'])[path === 'word.files' ? 0 : 1];
  },
}));

const server = { key: 'terminal:1', id: '1', name: '', iconName: '', params: {} as never };
const names = () => useTerminalStore().serverList.map(({ tabList }) => tabList.map(({ name }) => name));

beforeEach(() => setActivePinia(createPinia()));

test('a server that is open already gets one more tab, under a name that no other has had and every language has', async () => {
  const store = useTerminalStore();
  // Just the first tab meets an empty list and gets no number. The second finds 0 as the highest
  // and takes 1. The files tab finds no name with its own label, yet takes 1 too, since the list
  // isn't empty.
  for (const type of [TabType.terminal, TabType.terminal, TabType.files]) store.setServerList(server, type);
  expect(names()).toEqual([['终端', '终端1', '文件1']]);
  expect(store.serverConnectionActivation).toEqual({ id: '1', sequence: 3 });

  // This is the tab in the store, not a copy, so its name follows each renaming below.
  const [, second] = store.serverList[0]?.tabList ?? [];
  expect(store.renameServerTab(server.key, second?.id ?? '', '  ')).toBe(false);
  // Without the outer blanks the name has 3 + 40 characters, of which 32 stay.
  expect(store.renameServerTab(server.key, second?.id ?? '', ` 终端7${'x'.repeat(40)} `)).toBe(true);
  expect(second?.name).toHaveLength(32);
  store.renameServerTab(server.key, second?.id ?? '', '终端7');
  // Numbers go on from the highest, 7, although 1 is free again.
  store.addServerTab(server.key, TabType.terminal);
  expect(names()).toEqual([['终端', '终端7', '文件1', '终端8']]);

  // What follows the label is no number, so the change of language leaves this name alone.
  store.renameServerTab(server.key, second?.id ?? '', '终端 of mine');
  language.value = 'en';
  // The watcher runs in Vue's next flush, not during the assignment.
  await nextTick();
  expect(names()).toEqual([['Terminal', '终端 of mine', 'Files 1', 'Terminal 8']]);
});

test('the last server follows one that closes while it shows', () => {
  const store = useTerminalStore();
  for (const id of ['1', '2', '3']) {
    // Adding a server doesn't put it on screen, so the key is set as well. After the loop, server
    // 3 shows.
    store.setServerKey(`terminal:${id}`);
    store.setServerList({ ...server, key: `terminal:${id}`, id }, TabType.terminal);
  }
  // Server 1 closes in the background, so 3 stays. Then 2 is the last one left, and in the end
  // there is none.
  const shown = ['terminal:1', 'terminal:3', 'terminal:2'].map((key) => {
    store.removeServer(key);
    return [store.serverKey, store.serverActive];
  });
  expect(shown).toEqual([
    ['terminal:3', '3'],
    ['terminal:2', '2'],
    ['', ''],
  ]);
});

test('a new tab shows, the next one takes the place of one that closes, and no panes outlive their tab', () => {
  const [store, layouts] = [useTerminalStore(), usePaneLayoutTree()];
  store.setServerKey(server.key);
  // The key is the same each time, which makes one server with four tabs.
  for (let count = 0; count < 4; count++) store.setServerList(server, TabType.terminal);
  const ids = store.serverList[0]?.tabList.map(({ id }) => id) ?? [];
  const [first = '', second = '', third = '', last = ''] = ids;
  ids.forEach(layouts.ensureLayout);
  const withPanes = () => ids.filter(layouts.getLayout);
  expect(store.activeTabId).toBe(last);

  // No tab follows the last one, so the one before it shows.
  store.removeServerTabs(server.key, [last]);
  expect(store.activeTabId).toBe(third);
  Object.assign(store.serverList[0] ?? {}, { activeTabId: first });
  store.removeServerTabs(server.key, [first]);
  expect([store.activeTabId, withPanes()]).toEqual([second, [second, third]]);
  // The server takes the panes of its two remaining tabs with it.
  store.removeServer(server.key);
  expect([store.activeTabId, withPanes()]).toEqual(['', []]);
});
