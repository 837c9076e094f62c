import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import { NO_ANSWER } from '../../../types/service_result';
import { t } from '../../locales';
import { showErrorToast } from '../../widgets/toasts';
import type { FileRow } from '../file_rows';
import { joinRemotePath } from '../remote_path';
import { useFolderHistory } from '../use_folder_history';
import type { RemoteCalls, RemoteFolder } from './browsed_server';
import { resolveTyped } from './resolve_typed';

interface Visit {
  /** The directory; empty until it is known where a connection begins. */
  path: string;
  /**
   * Why the directory is read: the connection begins there, the person went there, or it is shown already.
   */
  reason: 'start' | 'choice' | 'refresh';
  /** The directory's place in the history, when the person goes back or forward. */
  place?: number | undefined;
}

/** The directories in which connections begin, instead of the login's home directory. */
export interface Starts {
  /** The directories to try, the best one first. */
  find(): Promise<string[]>;
  /** Called when the person has gone to a directory. */
  visited(path: string): unknown;
  /** Called when a directory can't be read. */
  gone(path: string): unknown;
}

/**
 * The directory of a server that a pane shows, and the way there. A new connection begins where the last one
 * was.
 */
export function useRemoteFolder(
  sessionId: Readonly<Ref<string>>,
  calls: Readonly<Ref<RemoteCalls>>,
  starts?: Starts,
): RemoteFolder {
  const path = ref('');
  const listed = shallowRef({ path: '', rows: [] as FileRow[] });
  const pending = shallowRef<Visit>();
  const refusals = ref(0);
  const history = useFolderHistory();
  // These are looked up while the connection is being made.
  const wanted = starts?.find() ?? Promise.resolve([]);

  /** Reads and shows a directory. The newest visit wins, whatever order the answers come in. */
  async function visit(next: Visit): Promise<void> {
    const tried: string[] = [];
    for (let target: string | undefined = next.path; target !== undefined; target = await otherThan(tried)) {
      if (!sessionId.value || (tried.length > 0 && pending.value !== next)) return;
      // The call comes first, so that the server works while the page draws that it waits.
      const asked = calls.value.list(target);
      pending.value = next;
      path.value = target;
      const answer = await asked;
      if (pending.value !== next) return;
      if (answer.ok) return show(target, answer.data, next);
      if (tried.length === 0) showErrorToast(answer.error || t('sftpFiles.directoryReadError'));
      if (answer.code === NO_ANSWER) break;
      starts?.gone(target);
      if (next.reason === 'choice') {
        refusals.value += 1;
        break;
      }
      tried.push(target);
    }
    // If no directory can be read, the person stays where they were.
    pending.value = undefined;
    path.value = listed.value.path;
  }

  function show(directory: string, rows: FileRow[], { reason, place }: Visit): void {
    pending.value = undefined;
    listed.value = { path: directory, rows: directory === listed.value.path ? keepKeys(rows) : rows };
    history.visit(directory, place);
    if (reason === 'choice') starts?.visited(directory);
  }

  /**
   * A file that was renamed here keeps its key, and so its selection and focus, even if another file has its
   * old name now.
   */
  function keepKeys(rows: FileRow[]): FileRow[] {
    const { path: directory, rows: before } = listed.value;
    if (before.every(({ key, name }) => key.endsWith(`/${name}`))) return rows;
    const known = new Map(before.map(({ key, name }) => [joinRemotePath(directory, name), key]));
    const taken = new Set(known.values());
    return rows.map((row) => {
      const other = taken.has(row.key) ? `${row.key}/` : row.key;
      return { ...row, key: known.get(row.key) ?? other };
    });
  }

  /**
   * The next directory to try when none was chosen, or the chosen one can't be read; undefined when none is
   * left.
   */
  async function otherThan(tried: string[]): Promise<string | undefined> {
    for (const find of [...(await wanted), '~', '/']) {
      const target = await resolveTyped(find, '/', calls.value);
      if (!tried.includes(target)) return target;
    }
    return undefined;
  }

  async function begin(): Promise<void> {
    const waiting: Visit = { path: '', reason: 'start' };
    pending.value = waiting;
    const target = listed.value.path || (await otherThan([])) || '/';
    if (pending.value === waiting) await visit({ path: target, reason: 'start' });
  }
  watch(
    sessionId,
    (id) => {
      pending.value = undefined;
      if (id) void begin();
    },
    { flush: 'sync' },
  );

  /** Goes back or forward. Pressed again while a directory is still being read, it goes one further. */
  const step = (by: -1 | 1) =>
    history.step(by, pending.value?.reason === 'choice' ? pending.value : undefined);

  /** Reads the directory again, or goes on to the one that the person is on the way to. */
  function refresh(): Promise<void> {
    const next = pending.value ?? { path: path.value, reason: 'refresh' as const };
    return next.path ? visit({ ...next }) : begin();
  }

  /**
   * Whether the shown directory is being read again. After a new connection it may be of another server, so
   * that doesn't count.
   */
  const isRefresh = () =>
    pending.value !== undefined &&
    pending.value.path === listed.value.path &&
    pending.value.reason !== 'start';

  return {
    path,
    listed,
    isLoading: computed(() => pending.value !== undefined),
    isLeaving: computed(() => pending.value !== undefined && !isRefresh()),
    refusals,
    async goTo(typed) {
      const found = typed ? resolveTyped(typed, listed.value.path, calls.value) : path.value;
      const target = typeof found === 'string' ? found : await found;
      await (target === path.value ? refresh() : visit({ path: target, reason: 'choice' }));
    },
    refresh,
    stopRefresh() {
      if (!isRefresh()) return false;
      pending.value = undefined;
      return true;
    },
    canGoBack: computed(() => history.pathAt(step(-1)) !== undefined),
    canGoForward: computed(() => history.pathAt(step(1)) !== undefined),
    async goBy(by) {
      const place = step(by);
      const target = history.pathAt(place);
      if (target !== undefined) await visit({ path: target, reason: 'choice', place });
    },
    rename(key, name) {
      const { rows, path: directory } = listed.value;
      listed.value = { path: directory, rows: rows.map((row) => (row.key === key ? { ...row, name } : row)) };
    },
  };
}
