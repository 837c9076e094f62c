/**
 * Ends of runs that can't be written down, because the disk is full or another program has the records locked. Everybody
 * reads them all the same, and they are stored as soon as that works.
 */
import type { AgentTerminalStatus } from '../../../rules/agent_run_states';
import { isUnwritable } from './database';

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

export interface RunEnd {
  status: AgentTerminalStatus;
  /** The answer, or why there is none. */
  content: string;
}

const ends = new Map<string, RunEnd>();

export const hasUnstoredEnd = (runId: string): boolean => ends.has(runId);

/**
 * Keeps the end of a run, and tries again and again to store it. `store` throws as long as that doesn't work.
 */
export function keepEnd(runId: string, end: RunEnd, store: () => void): void {
  ends.set(runId, end);
  const tryAfter = (pauseMs: number) => {
    setTimeout(() => {
      try {
        store();
        ends.delete(runId);
      } catch (error) {
        if (!isUnwritable(error)) console.error('agent run end error:', error);
        tryAfter(Math.min(2 * pauseMs, LONGEST_PAUSE_MS));
      }
    }, pauseMs).unref();
  };
  tryAfter(FIRST_PAUSE_MS);
}

/** The fields of a run as they are going to be stored. */
export function endOf({ status, content }: RunEnd) {
  return {
    ...{ state: status, status },
    result: status === 'completed' ? content : '',
    error: status === 'failed' ? content : '',
  };
}

export function withUnstoredEnd<Run extends { id: string }>(run: Run): Run {
  const end = ends.get(run.id);
  return end ? { ...run, ...endOf(end) } : run;
}
