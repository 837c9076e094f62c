/*
 * Runs the sync that a person starts by hand, and holds the state that its dialog shows. The steps
 * run one after the other: each calls the cloud, while events that arrive from outside update the
 * step whose turn it is, and the answer settles what the events left open. A step that fails ends
 * the run, so the next is not started. Each run has its own symbol, and once this is no longer the
 * active one, the run's late answers and events change nothing.
 */
import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { type SyncEvent, SyncStatus } from '../../types/cloud_account';
import { t } from '../locales';
import { showErrorToast } from '../widgets/toasts';
import {
  applySyncEvent,
  failStep,
  isFinished,
  newStep,
  SYNC_STEPS,
  type SyncStep,
  type SyncStepName,
  settleStep,
  stepProgress,
} from './account/sync_step';
import { useCloudAccountStore } from './cloud_account';

interface SyncProgressState {
  phase: 'idle' | SyncStepName | 'success' | 'latest' | 'error';
  pull: SyncStep;
  push: SyncStep;
}

const newProgress = (): SyncProgressState => ({ phase: 'idle', pull: newStep(), push: newStep() });

/** The sync that the person started, for its progress dialog. */
export const useMonitorStore = defineStore('monitor', () => {
  const scheduleShow = ref(false);
  const scheduleData = ref(newProgress());
  const isSyncing = ref(false);
  // Set for as long as the steps run, even after the run was given up, so that two syncs never
  // overlap.
  let running: Promise<void> | undefined;
  /**
   * The sync whose answers and events count. Another value means that it was given up, because the account is
   * signed out.
   */
  let activeRun: symbol | undefined;

  const hasSchedule = computed(() => scheduleData.value.phase !== 'idle');
  const pullProgress = computed(() => stepProgress(scheduleData.value.pull));
  const pushProgress = computed(() => stepProgress(scheduleData.value.push));
  // The mean of both halves while running or after an error: 100 and 50 give 75. A good end counts
  // as 100, whatever the steps themselves report.
  const overallProgress = computed(() => {
    const { phase } = scheduleData.value;
    if (phase === 'success' || phase === 'latest') return 100;
    return Math.round((pullProgress.value + pushProgress.value) / 2);
  });

  function startManualSync(): Promise<void> {
    if (running) {
      openSchedule();
      return running;
    }
    scheduleData.value = newProgress();
    scheduleShow.value = true;
    isSyncing.value = true;
    const run = Symbol('sync');
    // Must be set before the steps start, since events are dropped while no run is active.
    activeRun = run;
    running = runSteps(run).finally(() => {
      running = undefined;
      isSyncing.value = false;
      if (activeRun === run) activeRun = undefined;
    });
    return running;
  }

  async function runSteps(run: symbol): Promise<void> {
    for (const name of SYNC_STEPS) {
      await runStep(run, name);
      // Checked before the step's state: a run that was given up has had its phase set already,
      // and must not overwrite it.
      if (activeRun !== run) return;
      if (scheduleData.value[name].state === 'error') {
        scheduleData.value.phase = 'error';
        return;
      }
    }
    const { pull, push } = scheduleData.value;
    const nothingToDo = pull.state === 'skipped' && push.state === 'skipped';
    scheduleData.value.phase = nothingToDo ? 'latest' : 'success';
  }

  async function runStep(run: symbol, name: SyncStepName): Promise<void> {
    scheduleData.value.phase = name;
    scheduleData.value[name] = newStep('active');
    // Read back from the ref to get the reactive object. Changes to the plain one that was put in
    // would not reach the dialog, and events change this same object while the call is pending.
    const step = scheduleData.value[name];
    const failure = await callCloud(name);
    // An error that an event has reported stays, even if the answer is good or brings another
    // message.
    if (activeRun !== run || step.state === 'error') return;
    // Compared with undefined, because an empty string is also a failure, only one without words.
    if (failure !== undefined) failStep(step, failure);
    else if (!isFinished(step)) settleStep(name, step);
  }

  function updateSync(event: SyncEvent): void {
    const { phase } = scheduleData.value;
    // The phase bears the name of the running step, so a push event during the pull is ignored, as
    // is any event after the end.
    if (!activeRun || event.type !== phase) return;
    if (event.status === SyncStatus.authorizationFailed) endSignedOut(event.type);
    else applySyncEvent(scheduleData.value[event.type], event);
  }

  function endSignedOut(name: SyncStepName): void {
    const message = t('setting.account.syncModal.notLogged');
    // Gives up the run first. Its pending call still finishes, but then changes nothing and starts
    // no further step.
    activeRun = undefined;
    scheduleShow.value = false;
    if (!useCloudAccountStore().loginState) {
      // The person has signed out meanwhile, and needn't be told.
      scheduleData.value = newProgress();
      return;
    }
    failStep(scheduleData.value[name], message);
    scheduleData.value.phase = 'error';
    useCloudAccountStore().resetAccount();
    showErrorToast(message);
  }

  function openSchedule(): void {
    if (hasSchedule.value) scheduleShow.value = true;
  }

  function hideSchedule(): void {
    scheduleShow.value = false;
  }

  function closeSchedule(): void {
    scheduleShow.value = false;
    // During a sync, closing only hides the dialog and keeps the progress, so it can be opened
    // again. Afterwards it also clears the result.
    if (!isSyncing.value) scheduleData.value = newProgress();
  }

  return {
    scheduleShow,
    scheduleData,
    isSyncing,
    hasSchedule,
    pullProgress,
    pushProgress,
    overallProgress,
    startManualSync,
    updateSync,
    openSchedule,
    hideSchedule,
    closeSchedule,
  };
});

/** Runs one half of the sync. Gives the error, which may be empty; undefined when it worked. */
async function callCloud(name: SyncStepName): Promise<string | undefined> {
  const answer: unknown = await window.cloud[name]();
  // Events that were sent before the answer may still be in the queue, and they say more than the answer.
  await new Promise((turn) => setTimeout(turn));
  if (answer === false) return '';
  return isFailedResult(answer) ? answer.error : undefined;
}

/**
 * Only an object whose `ok` is exactly false has failed. True, undefined, null and objects without
 * `ok` pass as success.
 */
function isFailedResult(answer: unknown): answer is { error: string } {
  return typeof answer === 'object' && answer !== null && 'ok' in answer && answer.ok === false;
}
