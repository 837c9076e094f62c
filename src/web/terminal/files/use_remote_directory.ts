import { computed, type Ref, ref, shallowRef } from 'vue';
import { NO_ANSWER } from '../../../types/service_result';
import type { FileRow } from '../../files/file_rows';
import type { RemoteCalls, RemoteFolder } from '../../files/remote/browsed_server';
import { useFolderHistory } from '../../files/use_folder_history';
import { t } from '../../locales';
import { useSettingsStore } from '../../stores/settings';
import { showErrorToast } from '../../widgets/toasts';
import { forgetLastSftpDirectory, readLastSftpDirectory, rememberLastSftpDirectory } from './last_directory';

/**
 * Why a directory is listed: the connection begins there, the person went there, it is shown already, or it
 * stands in for one that can't be read. Where the person went is where the host opens next time.
 */
type Reason = 'start' | 'choice' | 'refresh' | 'fallback';

interface Visit {
  path: string;
  reason: Reason;
  /** In the history, when the person goes back or forward. */
  place?: number | undefined;
}

/** The directory of a server that a pane shows, and the way there. The id is of the saved host. */
export function useRemoteDirectory(
  hostId: string,
  sessionId: Readonly<Ref<string>>,
  calls: Readonly<Ref<RemoteCalls>>,
) {
  const path = ref('/');
  const listed = shallowRef({ path: '/', rows: [] as FileRow[] });
  const pending = shallowRef<Visit>();
  const history = useFolderHistory();

  const settings = useSettingsStore();
  const remembers = () => settings.stored?.terminal.sftp.rememberLastDir === 1;
  let home = '';
  let remembered: string | undefined;
  let start = Promise.resolve('/');

  /** Where a connection begins: in the last directory if that is wanted, else in the host's own. */
  async function findStart(): Promise<string> {
    const host = hostId ? await window.terminal.get(hostId) : undefined;
    home = host?.ok ? host.data.homeDir : '';
    remembered = remembers() ? await readLastSftpDirectory(hostId) : undefined;
    path.value = remembered || home || '/';
    return path.value;
  }

  async function remember(visited: string): Promise<void> {
    if (remembers() && (await rememberLastSftpDirectory(hostId, visited))) remembered = visited;
  }

  /** The newest visit wins, whatever order the answers come in. */
  async function visit(next: Visit): Promise<void> {
    if (!sessionId.value) return;
    // The server works while the page draws that it waits.
    const asked = calls.value.list(next.path);
    pending.value = next;
    path.value = next.path;
    const answer = await asked;
    if (pending.value !== next) return;
    pending.value = undefined;
    if (answer.ok) {
      listed.value = { path: next.path, rows: answer.data };
      history.visit(next.path, next.place);
      if (next.reason === 'choice') void remember(next.path);
      return;
    }
    showErrorToast(answer.error || t('sftpFiles.directoryReadError'));
    if (answer.code === NO_ANSWER || next.place !== undefined) path.value = listed.value.path;
    else await leave(next);
  }

  /** A directory that can't be read is left for the host's own, and that for the root. */
  async function leave({ path: unread, reason }: Visit): Promise<void> {
    listed.value = { path: unread, rows: [] };
    if (unread === remembered && (reason === 'start' || reason === 'choice')) {
      remembered = undefined;
      void forgetLastSftpDirectory(hostId);
    }
    const next = reason !== 'fallback' && home && home !== unread ? home : '/';
    if (next !== unread) await visit({ path: next, reason: 'fallback' });
  }

  /** Back by -1, forward by 1. Pressed again while the directory is still being read, it goes one further. */
  const step = (by: number) => (pending.value?.place ?? history.place.value) + by;

  /** Reads the directory again, or goes on to the one that the person is on the way to. */
  function refresh(): Promise<void> {
    return visit(pending.value ? { ...pending.value } : { path: path.value, reason: 'refresh' });
  }

  const folder: RemoteFolder = {
    path,
    listed,
    isLoading: computed(() => pending.value !== undefined),
    goTo: (target) => (target === path.value ? refresh() : visit({ path: target, reason: 'choice' })),
    refresh,
    rename(key, name) {
      const { rows, path: directory } = listed.value;
      listed.value = { path: directory, rows: rows.map((row) => (row.key === key ? { ...row, name } : row)) };
    },
    history: {
      canGoBack: computed(() => history.pathAt(step(-1)) !== undefined),
      canGoForward: computed(() => history.pathAt(step(1)) !== undefined),
      async goBy(by) {
        const at = step(by);
        const target = history.pathAt(at);
        if (target !== undefined) await visit({ path: target, reason: 'choice', place: at });
      },
    },
  };

  return {
    folder,

    /** Looks up where the next connection begins, while that is being made. */
    prepare(): void {
      start = findStart();
    },
    async begin(): Promise<void> {
      await visit({ path: await start, reason: 'start' });
    },
    end(): void {
      pending.value = undefined;
    },
  };
}
