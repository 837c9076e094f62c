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
 * A run while it is carried out: what it was given, how far it is, and how everything that happens to it is
 * written down.
 */
export class ActiveRun {
  readonly id: string;
  readonly signal: AbortSignal;
  state: AgentRunState;
  /** How many useless answers in a row the model has given up to now. */
  badAnswers = 0;
  private snapshots: LocalExecutionSnapshot[] | undefined;

  /**
   * From here on only the targets and capabilities of the checkpoint count, whatever came with the request.
   */
  constructor(
    readonly dependencies: CompleteDependencies,
    readonly request: AgentRunRequest,
    readonly checkpoint: AgentCheckpoint,
  ) {
    this.id = request.run.id;
    this.signal = request.signal;
    this.state = request.run.state;
  }

  /** The permission mode that is in force at this moment. */
  get permissionMode() {
    return modeInForce(this.request.run.permissionMode);
  }

  /** The environments of this machine where the run works; empty for a run on servers. */
  get localSnapshots(): LocalExecutionSnapshot[] {
    this.snapshots ??= localSnapshotsOf(this.request.run, this.checkpoint.boundTargets);
    return this.snapshots;
  }

  throwIfStopped(): void {
    if (this.signal.aborted) throw new AgentCancelled(say('AGENT_CANCELLED'));
  }

  /** Gives the result of long work once the records can be written to. */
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

  /** Throws if the run works on this machine and no longer may. */
  assertLocalRun(): void {
    const { localSnapshots } = this;
    if (localSnapshots.length === 0) return;
    if (!this.request.localExecution) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_EXPIRED');
    this.request.localExecution.assertCurrent(this.id, localSnapshots);
    this.throwIfStopped();
  }

  /** The run's resources as they were at its start. Throws if one of them may no longer be used. */
  boundResources(): readonly BoundAgentResourceSnapshot[] {
    const { boundResources } = this.checkpoint;
    this.assertLocalRun();
    this.dependencies.executionRouter.assertCurrentResources(boundResources);
    return boundResources;
  }

  /** What decides which tools are offered: one that could do nothing with it is left out. */
  toolScope(): Parameters<AgentToolCatalogue['definitions']> {
    const { boundTargets, platformCapabilities } = this.checkpoint;
    return [boundTargets, this.boundResources(), platformCapabilities, this.permissionMode];
  }

  /**
   * Whether the call counts as one on this machine, which only decides what is left out of the records. In
   * doubt it does.
   */
  isLocalCall(call: AgentModelToolCall): boolean {
    return isLocalCall(call, this.dependencies.tools.get(call.name), this.checkpoint.boundTargets);
  }
}
