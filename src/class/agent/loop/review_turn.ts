import { messageOf } from '../../../common/errors';
import { isCancellation } from '../cancellation';
import type { ActiveRun } from './active_run';
import { taskOf } from './run_task';
import type { AgentReviewer } from './runtime_dependencies';

/** Of what tools have said: enough to check an answer by, in a request that stays small. */
const MAX_EVIDENCE = 12;
const MAX_EVIDENCE_CHARS = 4000;

/** Gives the answer that the person is shown. When nobody can look at the draft, it stays as it is. */
export async function reviewAnswer(run: ActiveRun, reviewer: AgentReviewer, draft: string): Promise<string> {
  const { messages, plan } = run.checkpoint;
  const { model, maxOutputTokens, reasoningEffort } = run.request;
  await run.saveCheckpoint();
  run.transition('reviewing');
  run.append('review_started');
  const evidence = messages
    .filter(({ role }) => role === 'tool')
    .slice(-MAX_EVIDENCE)
    .map(({ toolCallId, content }) => ({ toolCallId, content: content.slice(0, MAX_EVIDENCE_CHARS) }));
  const settings = { model, maxOutputTokens, reasoningEffort };
  try {
    const request = { task: taskOf(run), plan, draft, evidence, ...settings };
    const { approved, findings, finalAnswer, usageTokens } = await reviewer.review(request, run.signal);
    run.dependencies.store.addUsage(run.id, usageTokens);
    run.append('review_completed', { approved, findings });
    return finalAnswer;
  } catch (error) {
    if (run.signal.aborted || isCancellation(error)) throw error;
    run.append('review_failed', { error: messageOf(error), fallback: 'operator_draft' });
    return draft;
  }
}
