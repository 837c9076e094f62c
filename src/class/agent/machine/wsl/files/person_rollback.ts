/*
 * Takes back an agent's change to a file of a WSL distribution when the person asks for it,
 * outside any run. reachGuestOf finds the distribution that the recorded row names;
 * takeBackInGuest then compares the file's present digest with the recorded ones and restores the
 * file, just records the rollback, or refuses.
 */
import { posix } from 'node:path';
import type { AgentToolResult } from '../../../../../types/agent_tool_result';
import { parseJson } from '../../../../parse_json';
import { asLocalTarget } from '../../../policy/local_target';
import { type AgentFileChangeRow, AgentFileChangeStore, oldDigestOf } from '../../../records/file_changes';
import type { WslCallTarget } from '../../calls/call_context';
import { wslCallTarget } from '../../environments/wsl_call_target';
import { changed } from '../../files/bound_node';
import { readFacts } from '../../files/change_facts';
import { type DoneChange, recordRollback } from '../../files/recorded_change';
import { openThisMachine } from '../../this_machine';
import { findWslDirectory } from '../directory';
import { oldTextOf } from './changing';
import { FileWorker, failureStatusOf } from './file_worker';

interface Guest {
  executable: string;
  wsl: WslCallTarget;
}

/** Looks at the distribution anew, since no run keeps track of it. */
export async function reachGuestOf(row: AgentFileChangeRow, signal: AbortSignal): Promise<Guest> {
  const target = asLocalTarget(parseJson(row.targetRef ?? ''));
  if (!target) throw changed();
  const { registry } = await openThisMachine();
  // The refresh comes first, so that the identity asserted next rests on a fresh look.
  await registry.refreshEnvironment(target, signal);
  const identity = registry.assertWslExecutionIdentity(target, signal);
  const wsl = wslCallTarget(registry, target, identity);
  if (!wsl) throw changed();
  return { executable: identity.executable, wsl };
}

/** The person takes back what the agent did to a file of a distribution. What somebody else has changed since stays. */
export async function takeBackInGuest(
  guest: Guest,
  row: AgentFileChangeRow,
  signal: AbortSignal,
): Promise<AgentToolResult> {
  const target = asLocalTarget(parseJson(row.targetRef ?? ''));
  const facts = readFacts(row);
  if (!target || !facts) throw changed();
  const { path, appliedSha256 } = row;
  const isNew = facts.operation === 'create';
  const old = oldDigestOf(row);
  const assertCurrent = () => signal.throwIfAborted();
  const { cwd, cwdIdentity } = await findWslDirectory(
    { ...guest, signal, assertCurrent },
    { path: posix.dirname(path) },
  );
  const worker = (operation: 'stat' | 'rollback') =>
    new FileWorker(guest, guest.wsl, operation, assertCurrent);
  const found = await worker('stat').look({ cwd, cwdIdentity, path }, signal);
  const seen = { cwd, cwdIdentity, path, pathVersion: found.version, expectedSha256: found.sha256 };
  const store = new AgentFileChangeStore();
  const context = { runId: '', operationId: '', snapshot: { target }, assertCurrent() {} };
  // A failed run becomes a status with its error and does not reject, so recordRollback gets an
  // outcome either way.
  const record = (carryOut: () => Promise<unknown>) =>
    recordRollback({ context, store, path }, row, () =>
      carryOut().then(
        () => DONE,
        (error) => ({ status: failureStatusOf(error), error }),
      ),
    );
  // The old text is back already: after a change from 'a' to 'b', a file that holds 'a' again
  // needs a record but no run. If the change left the text as it was, both digests are equal and
  // the rollback still runs.
  if (found.sha256 === old && old !== appliedSha256) return record(async () => undefined);
  if (found.sha256 !== appliedSha256) throw changed();
  // A created file has no old text to send. seen ties the rollback to the version that stat has
  // just found.
  const request = { ...seen, ...(!isNew && oldTextOf(store, row)), originalSha256: old, nonce: row.id };
  return record(() => worker('rollback').change(request, signal));
}

const DONE: DoneChange = { status: 'done', facts: {}, told: {} };
