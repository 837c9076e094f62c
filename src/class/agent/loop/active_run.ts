import { say } from '../../../common/say';
import type { AgentEventType } from '../../../rules/agent_events';
import type { AgentRunState } from '../../../rules/agent_run_states';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentMessage, AgentModelToolCall } from '../../../types/agent_message';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { LocalExecutionSnapshot } from '../../../types/local_agent_session';
import { AgentCancelled } from '../cancellation';
import { adviceOn } from '../policy/local_advice';
import { localAgentCheckpointSummary } from '../policy/local_audit';
import { LocalAgentContextError } from '../policy/local_errors';
import { modeInForce } from '../policy/mode_in_force';
import { safeAgentJson } from '../policy/redaction';
import { untilWritable } from '../records/database';
import { isLocalCall, localSnapshotsOf } from './local_run';
import type { AgentRunRequest } from './run_request';
import type { AgentToolCatalogue, CompleteDependencies } from './runtime_dependencies';
import { assertAgentTransition } from './state_machine';

/**
 * A run while it is carried out: what it was given, how far it is, and the way in which everything that happens to it
 * is written down.
 */
export class ActiveRun {
  readonly id: string;
  readonly signal: AbortSignal;
  state: AgentRunState;
  /** In a row, up to now. */
  badAnswers = 0;
  private snapshots: LocalExecutionSnapshot[] | undefined;

  /** From here on only what the checkpoint has of targets and capabilities holds, whatever came with the request. */
  constructor(
    readonly dependencies: CompleteDependencies,
    readonly request: AgentRunRequest,
    readonly checkpoint: AgentCheckpoint,
  ) {
    this.id = request.run.id;
    this.signal = request.signal;
    this.state = request.run.state;
  }

  /** At this moment. */
  get permissionMode() {
    return modeInForce(this.request.run.permissionMode);
  }

  /** Where it works on this machine; empty for a run on servers. */
  get localSnapshots(): LocalExecutionSnapshot[] {
    this.snapshots ??= localSnapshotsOf(this.request.run, this.checkpoint.boundTargets);
    return this.snapshots;
  }

  throwIfStopped(): void {
    if (this.signal.aborted) throw new AgentCancelled(say('AGENT_CANCELLED'));
  }

  /** What comes of something that may take long, once the run can write it down. */
  async after<T>(work: Promise<T>): Promise<T> {
    try {
      return await work;
    } finally {
      await untilWritable(this.signal);
    }
  }

  transition(to: AgentRunState, payload?: Record<string, unknown>): void {
    assertAgentTransition(this.state, to);
    this.state = to;
    this.dependencies.store.transition(this.id, to, payload);
  }

  append(type: AgentEventType, payload: Record<string, unknown> = {}): void {
    this.dependencies.store.append(this.id, type, this.state, payload);
  }

  async saveCheckpoint(): Promise<void> {
    const { checkpoint } = this;
    const stored = localAgentCheckpointSummary(checkpoint, (call) => this.isLocalCall(call));
    await this.dependencies.store.saveCheckpoint(this.id, stored);
    this.assertLocalRun();
    this.request.transientCheckpoints.set(this.id, checkpoint);
  }

  /** Tells the model why nothing came of one of its calls. */
  refuse({ id }: AgentModelToolCall, error: string): void {
    this.answer(id, safeAgentJson({ ok: false, error, ...adviceOn(error) }));
  }

  /** Each call needs exactly one answer, which is JSON. */
  answer(toolCallId: string, content: string): void {
    this.say({ role: 'tool', content, toolCallId });
  }

  say(message: AgentMessage): void {
    this.checkpoint.messages.push(message);
  }

  /** Throws unless the run may still work on this machine, as far as it does. */
  assertLocalRun(): void {
    const { localSnapshots } = this;
    if (localSnapshots.length === 0) return;
    if (!this.request.localExecution) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_EXPIRED');
    this.request.localExecution.assertCurrent(this.id, localSnapshots);
    this.throwIfStopped();
  }

  /** As they were when the run started. Throws when one of them may no longer be used. */
  boundResources(): readonly BoundAgentResourceSnapshot[] {
    const { boundResources } = this.checkpoint;
    this.assertLocalRun();
    this.dependencies.executionRouter.assertCurrentResources(boundResources);
    return boundResources;
  }

  /** What tools can work with: one that can do nothing with it isn't offered. */
  toolScope(): Parameters<AgentToolCatalogue['definitions']> {
    const { boundTargets, platformCapabilities } = this.checkpoint;
    return [boundTargets, this.boundResources(), platformCapabilities, this.permissionMode];
  }

  /** Decides only what is left out of the records. In doubt it is one. */
  isLocalCall(call: AgentModelToolCall): boolean {
    return isLocalCall(call, this.dependencies.tools.get(call.name), this.checkpoint.boundTargets);
  }
}
