import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { ShortenedContext } from '../../../types/agent_checkpoint';
import type { AgentMessage } from '../../../types/agent_message';
import type { AgentModelResponse } from '../../../types/agent_model';
import { isCancellation } from '../cancellation';
import { isLocalAgentMutation, localAgentCallSummary } from '../policy/local_audit';
import type { ActiveRun } from './active_run';
import { ADVICE, type BadAnswer, badAnswerIn, MAX_BAD_ANSWERS } from './bad_answers';
import { withOwnCallIds } from './calls/prepare';
import { withoutOtherModel } from './context_window';

/**
 * Has the model go on with the conversation, and adds what it says. Undefined if the answer was of no use:
 * the next request differs, so that it may get a better one.
 */
export async function askModel(run: ActiveRun): Promise<AgentMessage | undefined> {
  const { checkpoint, request } = run;
  const { tools, contextManager, llm, store } = run.dependencies;
  run.throwIfStopped();
  checkpoint.iterations += 1;
  const iteration = checkpoint.iterations;
  await run.saveCheckpoint();
  run.append('model_call_started', { iteration });

  const definitions = tools.definitions(...run.toolScope());
  if (checkpoint.hasOtherModel) {
    // Each call of the other model has its answer by now, so that all of its messages can be told as text.
    checkpoint.ofOtherModel = checkpoint.messages.length;
    delete checkpoint.hasOtherModel;
    delete checkpoint.shortened;
  }
  const conversation = withoutOtherModel(checkpoint.messages, checkpoint.ofOtherModel);
  const context = contextManager.prepare(conversation, definitions, request, checkpoint.shortened);
  const { messages, figures } = context;
  if (context.shortened) checkpoint.shortened = context.shortened;
  run.append('context_prepared', figures);
  const { model, temperature, topP, maxOutputTokens, reasoningEffort } = request;
  const settings = { model, temperature, topP, maxOutputTokens, reasoningEffort };
  let answer: AgentModelResponse;
  try {
    answer = await run.after(llm.complete({ ...settings, messages, tools: definitions }, run.signal));
    if (!answer.content.trim() && answer.toolCalls.length === 0) {
      store.addUsage(run.id, answer.usage.totalTokens);
      throw new EmptyAnswer(say('AGENT_NO_ANSWER'));
    }
  } catch (error) {
    if (run.signal.aborted || isCancellation(error)) throw error;
    takeBadAnswer(run, error, { messages: conversation.length, tokens: figures.estimatedInputTokens });
    return undefined;
  }
  run.badAnswers = 0;
  run.throwIfStopped();
  run.boundResources();

  const { content, reasoning, usage, toolCalls, providerState } = withOwnCallIds(run, answer);
  const isLocal = toolCalls.map((call) => isLocalAgentMutation(call.name) || run.isLocalCall(call));
  store.addUsage(run.id, usage.totalTokens);
  run.append('model_call_completed', {
    iteration,
    content: isLocal.includes(true) ? '' : content,
    toolCalls: toolCalls.map((call, at) => localAgentCallSummary(call, isLocal[at])),
    usage,
  });
  const message: AgentMessage = {
    ...{ role: 'assistant', content },
    ...(toolCalls.length > 0 && { toolCalls }),
    ...(reasoning && { reasoning }),
    ...(providerState !== undefined && { providerState }),
  };
  run.say(message);
  return message;
}

class EmptyAnswer extends Refusal {}

/**
 * Prepares the next request after a useless answer. Throws the failure if another answer would be no better.
 */
function takeBadAnswer(run: ActiveRun, error: unknown, sent: ShortenedContext): void {
  const { checkpoint } = run;
  const kind: BadAnswer | undefined = error instanceof EmptyAnswer ? 'empty' : badAnswerIn(error);
  run.badAnswers += 1;
  if (!kind || run.badAnswers > MAX_BAD_ANSWERS) throw error;
  run.append('model_call_failed', { iteration: checkpoint.iterations, kind });
  if (kind === 'too_long') checkpoint.shortened = { ...sent, tokens: Math.floor(sent.tokens / 2) };
  const advice = ADVICE[kind];
  // The advice stays in the conversation, so that saying it once is enough.
  if (advice && checkpoint.messages.at(-1)?.content !== advice) run.say({ role: 'user', content: advice });
}
