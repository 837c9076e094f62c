import { unfinishedTransfers } from './files/transfers/unfinished_transfers';
import { expectChange } from './focus/awaited';
import { t } from './locales';
import { runningTasks } from './stores/agent_session/running_tasks';
import { askToConfirm } from './widgets/dialogs/confirm_dialog';

/** Each gives the names of what is at work, as a question lists them. */
type WorkSource = () => string[] | Promise<string[]>;

/** What ends with the program, though no tab holds it. */
const BESIDE_TABS: WorkSource[] = [unfinishedTransfers, runningTasks];

/** Withdraws the questions about single tabs and sessions once the program is to end with all of them. */
let smallerQuestions = new AbortController();

/** The one question before anything at work ends. True at once where nothing is. */
export const mayEndWork = (sources: WorkSource[]): Promise<boolean> => ask(sources, smallerQuestions.signal);

/** Of the program's end, which `parts` are at work with. */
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
  // Somebody has looked for work so long that the larger question stands already.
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
