import { ref, shallowRef } from 'vue';
import { PARTLY_DONE, type ServiceFailure, type ServiceResult } from '../../../types/service_result';
import { CALLS_TO_SERVER, callEach } from '../../calls';
import { t } from '../../locales';
import type { OperationResult } from '../../widgets/dialogs/OperationResultDialog.vue';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';

/** Something that a server does with files. */
interface RunningWork {
  id: string;
  /** Says what the server is doing. */
  text: string;
  stop(): void;
}

/** A change of many files, each by a call of its own. */
interface Batch<Item> {
  items: readonly Item[];
  nameOf(item: Item): string;
  call(item: Item, workId: string): Promise<ServiceResult<unknown>>;
  /** The texts while it runs, and when all items could be changed. */
  texts: { running: string; done: string };
}

export type RemoteWork = ReturnType<typeof useRemoteWork>;

/** What a pane's server is doing with files, while the person goes on with other files. */
export function useRemoteWork(stopOnServer: (workId: string) => unknown) {
  const running = shallowRef<readonly RunningWork[]>([]);
  const results = ref<OperationResult[]>();
  const changes = ref(0);

  /** Runs one piece of work. The server knows its part of it by `workId`. */
  async function run<T>(text: string, act: (workId: string, stop: AbortSignal) => Promise<T>): Promise<T> {
    const id = crypto.randomUUID();
    const control = new AbortController();
    const one: RunningWork = {
      id,
      text,
      stop() {
        control.abort();
        void stopOnServer(id);
      },
    };
    running.value = [...running.value, one];
    try {
      return await act(id, control.signal);
    } finally {
      running.value = running.value.filter((other) => other !== one);
    }
  }

  /** Gives the items that couldn't be changed. */
  async function runEach<Item>({ items, nameOf, call, texts }: Batch<Item>): Promise<Item[]> {
    const stopped: ServiceFailure = { ok: false, error: t('state.stopped') };
    const all = await run(texts.running, (id, stop) => {
      const callUnlessStopped = async (item: Item) => {
        const answer = stop.aborted ? stopped : await call(item, id);
        const isTold = answer.ok || !stop.aborted || answer.code === PARTLY_DONE;
        return isTold ? answer : stopped;
      };
      return callEach(items, nameOf, callUnlessStopped, CALLS_TO_SERVER);
    });
    const failed = all.filter(({ result }) => result === 0);
    const [count, done] = [all.length, all.length - failed.length];
    if (failed.length === 0) showSuccessToast(texts.done);
    else if (failed.some(({ error }) => error !== stopped.error)) results.value = all;
    else showErrorToast(t('extra.files.stoppedAfter', { done, count }));
    changes.value += 1;
    return items.filter((_, at) => all[at]?.result === 0);
  }

  return {
    running,
    /** The results for each file when some could not be changed, for an `OperationResultDialog`. */
    results,
    /** Rises when files that may be on screen have been changed. */
    changes,
    run,
    runEach,
  };
}
