import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { tellFailure } from '../../../common/tell_failure';
import { AGENT_LIMITS } from '../../../rules/agent_contract';
import type { AgentModelToolCall } from '../../../types/agent_message';
import { AgentInterrupted, isCancellation, stopReasonOf } from '../cancellation';
import { MAX_RESULT_CHARS } from '../policy/fitted_json';
import { LocalAgentContextError } from '../policy/local_errors';
import { InlineAgentArtifactWriter } from '../records/tool_observation';
import { createCurrentAgentKnowledgeRouter } from '../web/public_web';
import { ActiveRun } from './active_run';
import { continueAfterDecision } from './approval_continuation';
import { answerUnbegunCalls, assertNothingInFlight } from './calls/carry_out';
import { processToolCalls } from './calls/decide';
import { openCheckpoint } from './checkpoint_reader';
import { AgentContextManager } from './context_window';
import { askModel } from './model_turn';
import { planRun } from './plan_turn';
import { canReview, reviewAnswer } from './review_turn';
import { holdForCommands, tellRoundsLeft } from './rounds';
import type { AgentRunOutcome, AgentRunRequest } from './run_request';
import type { AgentRuntimeDependencies, CompleteDependencies } from './runtime_dependencies';

const DEFAULT_LIMITS = {
  maxIterations: AGENT_LIMITS.maxIterations,
  maxToolOutputChars: MAX_RESULT_CHARS,
  maxParallelTools: 4,
};

/**
 * Leads a run from where it stands to its answer, to a question that only the person can decide, or to
 * another end. Each launch of a run has a runtime of its own.
 */
export class AgentRuntime {
  private readonly dependencies: CompleteDependencies;

  constructor({ limits, ...dependencies }: AgentRuntimeDependencies) {
    this.dependencies = {
      contextManager: new AgentContextManager(),
      artifactWriter: new InlineAgentArtifactWriter(),
      knowledgeRouter: createCurrentAgentKnowledgeRouter(),
      ...dependencies,
      // Only missing limits get a default: 0 is a limit, too.
      limits: { ...DEFAULT_LIMITS, ...limits },
    };
  }

  /** Carries out one launch. If the run fails, the reason is written down before it is thrown. */
  async run(request: AgentRunRequest): Promise<AgentRunOutcome> {
    try {
      const run = await this.open(request);
      const waiting = await this.begin(run);
      return waiting ? { status: 'waiting_approval', pendingToolCall: waiting } : await this.converse(run);
    } catch (error) {
      return this.end(request, error);
    }
  }

  private async open(request: AgentRunRequest): Promise<ActiveRun> {
    const { checkpoint, source } = await openCheckpoint(request, this.dependencies.store);
    checkpoint.reviewEnabled ??= request.enableReview;
    if (request.isOtherModel) checkpoint.hasOtherModel = true;
    const run = new ActiveRun(this.dependencies, request, checkpoint);
    assertNothingInFlight(run);
    run.assertLocalRun();
    // A stored checkpoint has only a summary of what was done on this machine, so that the run can't go on
    // from it.
    if (source === 'stored' && run.localSnapshots.length > 0)
      throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_EXPIRED');
    // Stored calls may lack their secrets, so they are dropped. The model is told that nothing came of them.
    if (source === 'stored') delete checkpoint.remainingToolCalls;
    return run;
  }

  /**
   * Brings the run to the point where the model is asked next. Gives the tool call that the person has to
   * decide on first, if there is one.
   */
  private async begin(run: ActiveRun): Promise<AgentModelToolCall | undefined> {
    if (run.state === 'waiting_approval') return continueAfterDecision(run);
    if (run.state !== 'created' && run.state !== 'interrupted')
      throw new Refusal(say('AGENT_CANNOT_GO_ON', { state: run.state }));
    if (run.state === 'interrupted') {
      answerUnbegunCalls(run);
      // The last message is an answer that was being reviewed. Some services refuse a conversation that ends
      // with the model's own words.
      const { messages } = run.checkpoint;
      if (messages.at(-1)?.role === 'assistant') messages.pop();
    }
    // The checkpoint comes before anything else: a crash while the plan is made must leave a run that can go
    // on.
    await run.saveCheckpoint();
    run.transition('preparing');
    const { planner, store } = this.dependencies;
    store.markStarted(run.id);
    const { plan, iterations } = run.checkpoint;
    if (planner && !plan && iterations === 0) await planRun(run, planner);
    else run.transition('model_call');
    return undefined;
  }

  private async converse(run: ActiveRun): Promise<AgentRunOutcome> {
    const { maxIterations } = this.dependencies.limits;
    while (run.checkpoint.iterations < maxIterations) {
      tellRoundsLeft(run, maxIterations);
      const answer = await askModel(run);
      if (!answer) continue;
      const { content, toolCalls } = answer;
      if (!toolCalls) {
        if (await this.isToGoOn(run, content)) continue;
        return this.complete(run, content);
      }
      run.transition('tool_validating');
      const waiting = await processToolCalls(run, toolCalls);
      if (waiting) return { status: 'waiting_approval', pendingToolCall: waiting };
      run.transition('model_call');
    }
    throw new Refusal(say('AGENT_TOO_MANY_ROUNDS', { count: maxIterations }));
  }

  /**
   * Looks whether the answer may be the last one, if there is still a round for another. True if something is
   * missing and the model goes on.
   */
  private async isToGoOn(run: ActiveRun, answer: string): Promise<boolean> {
    const { reviewer, limits } = this.dependencies;
    if (run.checkpoint.iterations >= limits.maxIterations) return false;
    if (holdForCommands(run)) return true;
    if (!reviewer || !canReview(run)) return false;
    const goesOn = await reviewAnswer(run, reviewer, answer);
    run.throwIfStopped();
    run.boundResources();
    return goesOn;
  }

  private complete(run: ActiveRun, content: string): AgentRunOutcome {
    const { store } = this.dependencies;
    run.request.transientCheckpoints.delete(run.id);
    // A run that somebody has ended meanwhile keeps that end.
    return store.finish(run.id, 'completed', content)
      ? { status: 'completed', content }
      : { status: 'cancelled', content: stopReasonOf(run.signal) };
  }

  private end(
    { run: { id }, signal, transientCheckpoints }: AgentRunRequest,
    error: unknown,
  ): AgentRunOutcome {
    const { store } = this.dependencies;
    transientCheckpoints.delete(id);
    const isStopped = signal.aborted || isCancellation(error);
    const reason = isStopped ? stopReasonOf(signal) : tellFailure(error);
    if (signal.reason instanceof AgentInterrupted) store.interrupt(id, reason);
    else store.finish(id, isStopped ? 'cancelled' : 'failed', reason);
    store.cancelUnbegunToolCalls(id, reason);
    const status = store.getRun(id)?.status;
    if (status === 'cancelled' || status === 'interrupted') return { status, content: stopReasonOf(signal) };
    throw error;
  }
}
