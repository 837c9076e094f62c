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

/** What the queue gives to a run, and wants to hear. */
export interface LocalTransferExecution {
  request: TransferRequest;
  signal: AbortSignal;
  /** Fails when nothing may go on. */
  report(progress: LocalTransferProgress): void;
  ask(question: LocalTransferQuestion): Promise<LocalTransferAnswer>;
  /** A share that has gone holds on to it, for nobody knows how long. */
  onStuck(): void;
}

export interface LocalTransferOutcome extends TransferEnd {
  progress: LocalTransferProgress;
  /** Where a move has put what has gone: new paths by the old ones. A folder stands for all that was in it. */
  moved: ReadonlyMap<string, string>;
}

/** Runs in a process of the helper, which ends in order what it must not part, also when this program has gone. */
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
