import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import { LocalAgentCheckpointCache } from './checkpoint_cache';

/**
 * The whole checkpoints of runs, as long as the program runs. They are needed because the stored ones lack
 * secrets, and what the person approves must be what is carried out. A run on servers has a whole checkpoint
 * while it waits for the person, a run on this machine always.
 */
export class ExactCheckpoints {
  private readonly waiting = new Map<string, AgentCheckpoint>();
  private readonly local: LocalAgentCheckpointCache;

  /** `sessionSignal` fires when the session of a run on this machine ends, and may fail when there is none. */
  constructor(sessionSignal: (target: AgentLocalResourceRef, runId: string) => AbortSignal) {
    this.local = new LocalAgentCheckpointCache(sessionSignal);
  }

  get(runId: string): AgentCheckpoint | undefined {
    const waiting = this.waiting.get(runId);
    return waiting ? copy(waiting) : this.local.get(runId);
  }

  set(runId: string, checkpoint: AgentCheckpoint): void {
    this.local.set(runId, checkpoint);
    const isOnServers = checkpoint.boundTargets.every(({ kind }) => kind !== 'local');
    if (isOnServers && checkpoint.pendingToolCall) this.waiting.set(runId, copy(checkpoint));
    else this.waiting.delete(runId);
  }

  delete(runId: string): void {
    this.waiting.delete(runId);
    this.local.delete(runId);
  }
}

/** Copying the list is enough: messages are only ever added to a conversation, and never changed. */
const copy = (checkpoint: AgentCheckpoint): AgentCheckpoint => ({
  ...checkpoint,
  messages: [...checkpoint.messages],
});
