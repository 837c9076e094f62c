import type { SyncEvent } from '../../../types/cloud_account';
import { SyncStatus } from '../../../types/cloud_account';
import { t } from '../../locales';

/** The two halves of a sync: the cloud's changes come first, then the own ones go out. */
export const SYNC_STEPS = ['pull', 'push'] as const;
export type SyncStepName = (typeof SYNC_STEPS)[number];

export interface SyncStep {
  state: 'pending' | 'active' | 'done' | 'skipped' | 'error';
  done: number;
  total: number;
  message: string;
}

const INCOMPLETE = {
  pull: 'setting.account.syncModal.pullIncomplete',
  push: 'setting.account.syncModal.pushIncomplete',
} as const;

export function newStep(state: 'pending' | 'active' = 'pending'): SyncStep {
  return { state, done: 0, total: 0, message: '' };
}

export function isFinished(step: SyncStep): boolean {
  return step.state === 'done' || step.state === 'skipped' || step.state === 'error';
}

export function failStep(step: SyncStep, message: string | undefined): void {
  step.state = 'error';
  step.message = message || t('setting.account.syncModal.failed');
}

/** Finds the outcome of a step that has ended without naming one. */
export function settleStep(name: SyncStepName, step: SyncStep): void {
  const { done, total } = step;
  if (done === 0 && total === 0) step.state = 'skipped';
  else if (total > 0 && done >= total) Object.assign(step, { state: 'done', done: total });
  else failStep(step, step.message || t(INCOMPLETE[name], { done, total }));
}

/** An error counts even after the step has ended well, since it says what that end concealed. */
export function applySyncEvent(step: SyncStep, event: SyncEvent): void {
  if (isFinished(step) && event.status !== SyncStatus.error) return;
  step.done = count(event.done);
  step.total = count(event.total);
  switch (event.status) {
    case SyncStatus.pending:
    case SyncStatus.loading:
      step.state = 'active';
      break;
    case SyncStatus.success:
      settleStep(event.type, step);
      break;
    case SyncStatus.error:
      failStep(step, event.message);
      break;
    case SyncStatus.none:
      step.state = 'skipped';
      break;
  }
}

function count(value: number): number {
  return Number.isFinite(value) ? Math.max(0, value) : 0;
}

/** The progress in whole percent. */
export function stepProgress({ state, done, total }: SyncStep): number {
  if (state === 'done' || state === 'skipped') return 100;
  return total > 0 ? Math.min(100, Math.round((done / total) * 100)) : 0;
}
