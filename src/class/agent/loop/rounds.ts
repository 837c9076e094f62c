/** What the program tells the model between its rounds. */
import type { ActiveRun } from './active_run';

/** With so many rounds left, a model that takes small steps can still change to larger ones. */
const FEW_ROUNDS = 8;

const tellFewRounds = (rounds: number): string =>
  `本次任务只剩 ${rounds} 轮，其中最后一轮只能用来回答。如果剩下的工作较多，请改用更大的步骤：一次调用多个工具，或用一条命令处理全部对象。`;

const LAST_ROUND =
  '这是本次任务的最后一轮，不能再调用工具。请直接给出最终回答：已经完成了什么（在哪台机器上），还剩下什么没有做。';

/** Tells the model that its rounds come to an end. */
export function tellRoundsLeft(run: ActiveRun, maxIterations: number): void {
  const { iterations } = run.checkpoint;
  const left = maxIterations - iterations;
  if (iterations === 0) return;
  if (left === FEW_ROUNDS) run.say({ role: 'user', content: tellFewRounds(left) });
  if (left === 1) run.say({ role: 'user', content: LAST_ROUND + (tellUnfinishedCommands(run) ?? '') });
}

/**
 * The model has answered while commands are still at work on this machine, and they end with the task. Tells it
 * so, once for the same commands, and gives true if it was told.
 */
export function holdForCommands(run: ActiveRun): boolean {
  const ending = tellUnfinishedCommands(run);
  if (!ending) return false;
  const content = `${ending}${BEFORE_THE_ANSWER}`;
  if (run.checkpoint.messages.some((message) => message.content === content)) return false;
  run.say({ role: 'user', content });
  return true;
}

const BEFORE_THE_ANSWER =
  '需要其结果的，先等待它结束；不需要的，直接回答，并如实说明它没有完成。须在任务结束后继续运行的程序，要交给系统启动。用户只会看到最后一份回答：请给出完整的回答，不要提到这条提示。';

function tellUnfinishedCommands({ request }: ActiveRun): string | undefined {
  const calls = request.localExecution?.unfinishedCommands() ?? [];
  if (calls.length === 0) return undefined;
  const named = calls.map((number) => `local_command_wait {"running": ${number}}`).join('、');
  return `用户的这台电脑上还有你没有等到结果的命令（${named}）。最终回答一给出，仍在运行的命令就会被终止。`;
}
