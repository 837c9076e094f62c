import { unfinishedTransfers } from './files/transfers/unfinished_transfers';
import { expectChange } from './focus/awaited';
import { t } from './locales';
import { runningTasks } from './stores/agent_session/running_tasks';
import { askToConfirm } from './widgets/dialogs/confirm_dialog';

/** Gives the names of work that is under way, as texts for a question. */
type WorkSource = () => string[] | Promise<string[]>;

/** Work that ends with the program but belongs to no tab. */
const BESIDE_TABS: WorkSource[] = [unfinishedTransfers, runningTasks];

/** Closes the questions about single tabs and sessions when the whole program is about to end. */
let smallerQuestions = new AbortController();

/** Asks before work that is under way ends. True at once if there is none. */
export const mayEndWork = (sources: WorkSource[]): Promise<boolean> => ask(sources, smallerQuestions.signal);

/** Asks before the program ends and interrupts work. `parts` find the work in open tabs. */
export function mayEndProgram(parts: WorkSource[], beforeQuestion: () => unknown): Promise<boolean> {
  return ask([...parts, ...BESIDE_TABS], undefined, async () => {
    smallerQuestions.abort();
    smallerQuestions = new AbortController();
    await beforeQuestion();
  });
}

async function ask(
  sources: WorkSource[],
  signal?: AbortSignal,
  beforeQuestion?: () => unknown,
): Promise<boolean> {
  const beginChange = expectChange();
  const found = await Promise.allSettled(sources.map(async (find) => find()));
  const names = found.flatMap((one) => {
    if (one.status === 'fulfilled') return one.value;
    console.error(one.reason);
    return t('extra.ending.uncertain');
  });
  if (names.length === 0) return true;
  // While this was looking for work, the program has begun to end, and asks about all of it.
  if (signal?.aborted) return false;
  await beforeQuestion?.();
  beginChange();
  const question = {
    title: t('extra.ending.title'),
    txt: t('extra.ending.text'),
    txt1: names.join('\n'),
    okText: t('extra.ending.confirm'),
    danger: true,
  };
  return askToConfirm(question, undefined, signal);
}
