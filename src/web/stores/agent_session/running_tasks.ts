import { t } from '../../locales';

/** How much of a task's text is shown. Its first words say which one it is. */
const MAX_CHARACTERS = 60;

/**
 * The agent's tasks that would be interrupted if the program ended. A task that waits for the person just
 * waits on.
 */
export async function runningTasks(): Promise<string[]> {
  const runs = await window.agent.list();
  if (!runs.ok) return [];
  const running = runs.data.items.filter(({ status }) => status === 'created' || status === 'running');
  return running.map(({ task }) => t('extra.ending.task', { task: task.trim().slice(0, MAX_CHARACTERS) }));
}
