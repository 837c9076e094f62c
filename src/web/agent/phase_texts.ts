import type { TextPath } from '../locales/paths';
import type { RunPhase } from '../stores/agent_session/run_phase';

/** The text for each phase of a run. */
export const PHASE_TEXTS = {
  idle: 'state.ready',
  processing: 'state.processing',
  waiting_approval: 'state.waiting',
  completed: 'state.completed',
  failed: 'state.failed',
  cancelled: 'state.stopped',
  interrupted: 'state.interrupted',
} as const satisfies Record<RunPhase, TextPath>;
