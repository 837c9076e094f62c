import { t } from '../../locales';

/** A task's first words say which one it is. */
const MAX_CHARACTERS = 60;

/** The agent's tasks that the end of the program would interrupt; one that waits for the person waits on. */
export async function runningTasks(): Promise<string[]> {
  const runs = await window.agent.list();
  if (!runs.ok) return [];
  const running = runs.data.items.filter(({ status }) => status === 'created' || status === 'running');
  return running.map(({ task }) => t('extra.ending.task', { task: task.trim().slice(0, MAX_CHARACTERS) }));
}
