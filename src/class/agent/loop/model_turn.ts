import type { AgentMessage } from '../../../types/agent_message';
import { isLocalAgentMutation, localAgentCallSummary } from '../policy/local_audit';
import type { ActiveRun } from './active_run';
import { withOwnCallIds } from './calls/prepare';

/** Has the model go on with the conversation, and adds what it says. */
export async function askModel(run: ActiveRun): Promise<AgentMessage> {
  const { checkpoint, request } = run;
  const { tools, contextManager, llm, store } = run.dependencies;
  run.throwIfStopped();
  checkpoint.iterations += 1;
  const iteration = checkpoint.iterations;
  await run.saveCheckpoint();
  run.append('model_call_started', { iteration });

  const definitions = tools.definitions(...run.toolScope());
  const { messages, ...budget } = contextManager.prepare(checkpoint.messages, definitions, request);
  run.append('context_prepared', budget);
  const { model, temperature, topP, maxOutputTokens, reasoningEffort } = request;
  const settings = { model, temperature, topP, maxOutputTokens, reasoningEffort };
  const answer = await llm.complete({ ...settings, messages, tools: definitions }, run.signal);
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
