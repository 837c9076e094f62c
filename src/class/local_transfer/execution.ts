import { requireLocalPlatform } from '../../local/checks';
import { endStateOf, localTransferErrorCode } from '../../local/transfer_error';
import type {
  LocalTransferAnswer,
  LocalTransferQuestion,
  TransferEnd,
  TransferNews,
  TransferRequest,
} from '../../native/transfer/messages';
import type { LocalTransferProgress } from '../../types/local_transfer';
import { nativeHelper } from '../process/native_helper';
import { HelperFilesBeside } from '../storage/tidy_here';
import { validateLocalTransferLocalPaths } from './paths';
import { EMPTY_PROGRESS } from './state';

/** What a run gets from the queue, and the functions by which it reports back. */
export interface LocalTransferExecution {
  request: TransferRequest;
  signal: AbortSignal;
  /** Throws if the run must not go on. */
  report(progress: LocalTransferProgress): void;
  ask(question: LocalTransferQuestion): Promise<LocalTransferAnswer>;
  /**
   * Called when the process can't be ended, because a network share that has gone holds it, possibly for
   * ever.
   */
  onStuck(): void;
}

export interface LocalTransferOutcome extends TransferEnd {
  progress: LocalTransferProgress;
  /**
   * For a move, the new path of everything that has moved, by the old one. A folder stands for everything in
   * it.
   */
  moved: ReadonlyMap<string, string>;
}

/**
 * Runs a copy or move in a helper process. Even if this program is killed, the helper finishes the steps that
 * must not be interrupted.
 */
export async function executeLocalTransfer(execution: LocalTransferExecution): Promise<LocalTransferOutcome> {
  const { request, signal, report, ask, onStuck } = execution;
  using lying = new HelperFilesBeside();
  let progress = EMPTY_PROGRESS;
  const moved = new Map<string, string>();
  const onNews = async (news: TransferNews) => {
    if ('question' in news) return ask(news.question).catch(() => null);
    const { newItems, moved: gone, beside, ...step } = news.step;
    for (const [from, to] of gone) moved.set(from, to);
    lying.become(beside);
    progress = { ...step, items: [...progress.items, ...newItems] };
    report(progress);
    return null;
  };
  try {
    const platform = requireLocalPlatform(process.platform);
    const paths = validateLocalTransferLocalPaths(request.sourcePaths, request.targetPath, platform);
    const call = { signal, onNews, onCancel: 'ask', onStuck } as const;
    const end = await nativeHelper.change('transfer', { ...request, ...paths }, call);
    return { ...end, progress, moved };
  } catch (error) {
    const errorCode = localTransferErrorCode(error);
    return { state: endStateOf(errorCode), errorCode, progress, moved };
  }
}
