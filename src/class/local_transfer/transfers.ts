/*
 * Keeps one queue of file copies and moves for the whole program and connects it to the page, the
 * file manager and the shutdown. A paste order from the clipboard passes through `enqueue`, which
 * gets the shared queue, checks the paths and hands the task over. The queue later calls back into
 * `execute` to do the work, and reports its events to the page. The queue is created on first
 * demand and then shared by later callers.
 */
import { common, requireHandle, sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { requireLocalPlatform } from '../../local/checks';
import { LocalTransferError } from '../../local/transfer_error';
import type { LocalTransferTaskView } from '../../types/local_transfer';
import { localFileTexts } from '../local_file/texts/texts';
import { localTerminalProfiles } from '../local_terminal/profiles/profiles';
import { LocalTransferClipboard, type PasteOrder } from './clipboard';
import { executeLocalTransfer, type LocalTransferExecution, type LocalTransferOutcome } from './execution';
import { readLocalTransfersAhead } from './history';
import { validateLocalTransferLocalPaths } from './paths';
import { localResourceId } from './records';
import { revealLocalTransferPath } from './reveal';
import { LocalTransferTasks } from './tasks';

let tasks: LocalTransferTasks | undefined;

/** The copies and moves of this device. They go on when the page that asked for them has gone. */
export async function localTransferTasks(caller: AbortSignal): Promise<LocalTransferTasks> {
  if (!common.deviceStore) throw new LocalTransferError('LOCAL_DEVICE_STATE_INVALID');
  if (tasks) return tasks;
  const deviceId = await localTerminalProfiles().getDeviceId(caller);
  // Skipped if another caller started the queue during the wait for the device id.
  if (!tasks) await readLocalTransfersAhead(deviceId);
  // A caller that gave up during the waits starts no queue. From here to the assignment nothing
  // awaits, so two callers can't both create one.
  caller.throwIfAborted();
  // Another caller may have started them meanwhile.
  tasks ??= startTasks(deviceId);
  return tasks;
}

export const localTransferClipboard = lazy(
  () => new LocalTransferClipboard({ platform: requireLocalPlatform(process.platform), enqueue }),
);

/**
 * Runs once per queue, so the quit handler is registered a single time.
 */
function startTasks(deviceId: string): LocalTransferTasks {
  const started = new LocalTransferTasks({
    deviceId,
    execute,
    reveal: (path) =>
      revealLocalTransferPath(path, (found) => requireHandle('shell').showInFileManager(found)),
    publish: (event) => sendToPage('local_transfer', event),
  });
  onQuit('local transfers', () => started.shutdown());
  return started;
}

/** Text that was typed into a file and not saved moves along with the file. */
async function execute(execution: LocalTransferExecution): Promise<LocalTransferOutcome> {
  const outcome = await executeLocalTransfer(execution);
  // Awaited before the outcome is returned, so the queue learns of a finished move only after the
  // unsaved texts have followed. A plain copy, with nothing in `moved`, skips this.
  if (outcome.moved.size > 0) await localFileTexts().followEach(outcome.moved);
  return outcome;
}

async function enqueue(
  { operation, paths, targetPath, conflictPolicy }: PasteOrder,
  caller: AbortSignal,
): Promise<LocalTransferTaskView> {
  const queue = await localTransferTasks(caller);
  const { deviceId } = queue;
  // Source and target share this one endpoint, since a paste stays on the same device.
  const here = { kind: 'local', resourceId: localResourceId(deviceId), label: 'Local' } as const;
  const platform = requireLocalPlatform(process.platform);
  return queue.enqueue({
    operation,
    source: here,
    target: here,
    ...validateLocalTransferLocalPaths(paths, targetPath, platform),
    conflictPolicy,
  });
}
