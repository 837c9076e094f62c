import { onMounted, shallowRef } from 'vue';
import type { SavedHost } from '../../../types/saved_host';
import { failedResult } from '../../failure';

/** The saved hosts that this device connected to last, newest first. */
export function useRecentServers() {
  const servers = shallowRef<SavedHost[]>([]);
  /** Rises whenever an answer that is still under way would be out of date. */
  let version = 0;

  async function load(): Promise<void> {
    const current = ++version;
    const recent = await window.recentConnections.list('terminal').catch(failedResult);
    if (!recent.ok) return;
    const answers = await Promise.all(
      recent.data.ids.map((id) => window.terminal.get(id).catch(failedResult)),
    );
    // A host that was deleted since simply isn't there.
    if (current === version) servers.value = answers.flatMap((answer) => (answer.ok ? [answer.data] : []));
  }
  onMounted(load);

  async function forget(id: string): Promise<void> {
    version++;
    servers.value = servers.value.filter((server) => server.id !== id);
    await window.recentConnections.remove('terminal', id).catch(failedResult);
  }

  return { servers, load, forget };
}
