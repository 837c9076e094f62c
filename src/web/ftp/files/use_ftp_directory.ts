/*
 * Keeps the path in view apart from the last listing that succeeded. goTo changes path at once and
 * asks the server; rows that arrive are stored with their folder, while an error puts path back to
 * the folder of the stored listing. Refreshing is goTo with the current path.
 */
import { type Ref, ref, shallowRef } from 'vue';
import type { FileRow } from '../../files/file_rows';
import type { RemoteCalls, RemoteFolder } from '../../files/remote/browsed_server';
import { useNewestAnswer } from '../../use_newest_answer';
import { showErrorToast } from '../../widgets/toasts';

/** The directory of an FTP server that a pane shows. */
export function useFtpDirectory(
  sessionId: Readonly<Ref<string>>,
  calls: Readonly<Ref<RemoteCalls>>,
): RemoteFolder {
  const path = ref('/');
  const listed = shallowRef({ path: '/', rows: [] as FileRow[] });
  const { ask, isWaiting } = useNewestAnswer();

  /** A directory that can't be read leaves the person where they were. */
  async function goTo(typed: string): Promise<void> {
    if (!sessionId.value) return;
    // Text without a leading slash counts from the root, not from the current folder: "srv"
    // becomes "/srv".
    const target = typed.startsWith('/') ? typed : `/${typed}`;
    path.value = target;
    const answer = await ask(calls.value.list(target));
    if (!answer) return;
    if (answer.ok) listed.value = { path: target, rows: answer.data };
    else {
      path.value = listed.value.path;
      showErrorToast(answer.error);
    }
  }

  return {
    path,
    listed,
    isLoading: isWaiting,
    goTo,
    refresh: () => goTo(path.value),
    rename(key, name) {
      const { rows, path: directory } = listed.value;
      // A shallowRef doesn't notice changes inside its value, so the listing is replaced as a
      // whole.
      listed.value = { path: directory, rows: rows.map((row) => (row.key === key ? { ...row, name } : row)) };
    },
  };
}
