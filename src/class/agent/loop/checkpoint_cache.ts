import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';

/**
 * Limits the memory that paused runs take up, however much a model has written. The longest text that a call
 * can write becomes up to four times as long in JSON within JSON.
 */
const MAX_BYTES = 5 * 1024 * 1024;
const MAX_RUNS = 16;

interface Entry {
  json: string;
  /** Ends the listening to the sessions' signals. */
  listening: AbortController;
}

/**
 * The whole checkpoints of runs that work on this machine, since those on disk lack what was read and written
 * here. A checkpoint is dropped when a session of its run ends.
 */
export class LocalAgentCheckpointCache {
  /** The checkpoint that was saved longest ago comes first. */
  private readonly entries = new Map<string, Entry>();

  /** `sessionSignal` fires when the run's session ends, and may fail when there is none. */
  constructor(
    private readonly sessionSignal: (target: AgentLocalResourceRef, runId: string) => AbortSignal,
  ) {}

  get(runId: string): AgentCheckpoint | undefined {
    const entry = this.entries.get(runId);
    return entry && (JSON.parse(entry.json) as AgentCheckpoint);
  }

  /** Keeps nothing if the run has no targets here, its session has ended, or the checkpoint is too large. */
  set(runId: string, checkpoint: AgentCheckpoint): void {
    const targets = checkpoint.boundTargets.filter((target) => target.kind === 'local');
    if (targets.length === 0) return;
    this.delete(runId);
    const signals = targets.map((target) => this.sessionSignal(target, runId));
    if (signals.some((signal) => signal.aborted)) return;
    const json = JSON.stringify(checkpoint);
    if (Buffer.byteLength(json) > MAX_BYTES) return;
    for (const oldest of this.entries.keys()) {
      if (this.entries.size < MAX_RUNS) break;
      this.delete(oldest);
    }
    const listening = new AbortController();
    for (const signal of signals)
      signal.addEventListener('abort', () => this.delete(runId), { signal: listening.signal });
    this.entries.set(runId, { json, listening });
  }

  delete(runId: string): void {
    this.entries.get(runId)?.listening.abort();
    this.entries.delete(runId);
  }
}
