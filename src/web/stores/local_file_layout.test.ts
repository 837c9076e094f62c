/*
 * Tests that a layout change shows at once, is taken back when storing fails, and survives another
 * change made while it is being stored. The stubbed bridge first refuses every write, then accepts
 * and echoes it. Loading must come first, because the store writes nothing until a layout has been
 * read.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { useLocalFileLayout } from './local_file_layout';

test('a place that can’t be kept holds no longer than until that is known', async () => {
  const kept = { position: 'bottom', sideWidth: 300, bottomHeight: 200 };
  const refused = { ok: false, code: 'LOCAL_STATE_WRITE_FAILED' };
  const set = vi.fn(async (_: unknown): Promise<unknown> => refused);
  const getLayoutPreferences = async () => ({ ok: true, data: kept });
  vi.stubGlobal('window', { localFile: { getLayoutPreferences, setLayoutPreferences: set } });
  setActivePinia(createPinia());
  const store = useLocalFileLayout();
  await store.load();

  // Not awaited yet, so that the next line sees the layout before the refusal arrives.
  const moved = store.change({ position: 'left' });
  expect(store.layout.position).toBe('left');
  await moved;
  expect([store.layout, store.error]).toEqual([kept, refused.code]);

  set.mockImplementation(async (data) => ({ ok: true, data }));
  // The second change builds on the first one's layout, so its write carries both values.
  await Promise.all([store.change({ position: 'left' }), store.change({ sideWidth: 500 })]);
  expect([store.layout, store.error]).toEqual([{ ...kept, position: 'left', sideWidth: 500 }, undefined]);
});
