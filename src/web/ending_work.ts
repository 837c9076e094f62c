import { unfinishedTransfers } from './files/transfers/unfinished_transfers';
import { expectChange } from './focus/awaited';
import { t } from './locales';
import { runningTasks } from './stores/agent_session/running_tasks';
import { askToConfirm } from './widgets/dialogs/confirm_dialog';

/** Each gives the names of what is at work, as a question lists them. */
type WorkSource = () => string[] | Promise<string[]>;

/** What ends with the program, though no tab holds it. */
const BESIDE_TABS: WorkSource[] = [unfinishedTransfers, runningTasks];

/** The one question before anything at work ends. True at once where nothing is. */
export async function mayEndWork(sources: WorkSource[], beforeQuestion?: () => unknown): Promise<boolean> {
  const beginChange = expectChange();
  const found = await Promise.allSettled(sources.map(async (find) => find()));
  const names = found.flatMap((one) => {
    if (one.status === 'fulfilled') return one.value;
    console.error(one.reason);
    return t('extra.ending.uncertain');
  });
  if (names.length === 0) return true;
  await beforeQuestion?.();
  beginChange();
  return askToConfirm({
    title: t('extra.ending.title'),
    txt: t('extra.ending.text'),
    txt1: names.join('\n'),
    okText: t('extra.ending.confirm'),
    danger: true,
  });
}

/** Of the program's end, which `parts` are at work with. */
export const mayEndProgram = (parts: WorkSource[], beforeQuestion: () => unknown): Promise<boolean> =>
  mayEndWork([...parts, ...BESIDE_TABS], beforeQuestion);
