import { messageOf } from '../../../common/errors';
import type { AgentMessage } from '../../../types/agent_message';
import { isCancellation } from '../cancellation';
import type { ActiveRun } from './active_run';
import { shortJson } from './earlier_steps';
import { taskOf } from './run_task';
import type { AgentReviewer, AgentReviewRequest } from './runtime_dependencies';

/**
 * How much the reviewer is told of all calls and results: enough to check an answer by, in a request that
 * stays small.
 */
const MAX_EVIDENCE_CHARS = 32_000;
/** How much is told of a single step. If there are many, each is told shorter. */
const STEP_CHARS = { least: 200, most: 4000 };

/** An answer can only be checked against the results of tools, so there must be some. */
export const canReview = ({ checkpoint }: ActiveRun): boolean =>
  checkpoint.reviewEnabled === true &&
  !checkpoint.isReviewed &&
  checkpoint.messages.some(({ role }) => role === 'tool');

/**
 * Has the answer reviewed. If something is missing in it, the model is told, which happens once, and true
 * says that the work goes on.
 */
export async function reviewAnswer(run: ActiveRun, reviewer: AgentReviewer, draft: string): Promise<boolean> {
  const { messages, plan } = run.checkpoint;
  const { model, maxOutputTokens, reasoningEffort } = run.request;
  await run.saveCheckpoint();
  run.transition('reviewing');
  run.append('review_started');
  const settings = { model, maxOutputTokens, reasoningEffort };
  try {
    const request = { ...taskOf(run), plan, draft, evidence: evidenceIn(messages), ...settings };
    const { approved, findings, usageTokens } = await run.after(reviewer.review(request, run.signal));
    run.checkpoint.isReviewed = true;
    run.dependencies.store.addUsage(run.id, usageTokens);
    run.append('review_completed', { approved, findings });
    if (approved || findings.length === 0) return false;
    run.say({ role: 'user', content: tellFindings(findings) });
    run.transition('model_call');
    return true;
  } catch (error) {
    if (run.signal.aborted || isCancellation(error)) throw error;
    run.append('review_failed', { error: messageOf(error), fallback: 'operator_draft' });
    return false;
  }
}

function evidenceIn(messages: readonly AgentMessage[]): AgentReviewRequest['evidence'] {
  const results = new Map(messages.map(({ toolCallId, content }) => [toolCallId, content]));
  const calls = messages.flatMap(({ toolCalls = [] }) => toolCalls);
  const { least, most } = STEP_CHARS;
  const room = Math.min(most, Math.max(least, Math.floor(MAX_EVIDENCE_CHARS / calls.length)));
  return calls.map(({ id, name, arguments: written }) => ({
    tool: name,
    arguments: shortJson(written, room / 2),
    output: shortJson(results.get(id) ?? '', room),
  }));
}

const tellFindings = (findings: readonly string[]): string =>
  [
    '审核者对照工具结果检查了上面的回答，提出以下几点。它可能有误，请自行判断：',
    ...findings.map((finding) => `- ${finding}`),
    '确有缺少的，继续完成或核实。然后给出完整的最终回答：用户只会看到这一份，不要提到审核。',
  ].join('\n');
