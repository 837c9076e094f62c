/*
 * Turns a request for facts about this machine into an operation that can be checked first and
 * executed one time. The platform, the request and the folder are checked while preparing; a place
 * in the budget is claimed only on execution. Permission, cancellation and folder are looked at
 * before the query is read and again before its data is returned. Known failures become results,
 * but when the outcome of a program is unknown the error is thrown.
 */
import { type HostPlatform, hostPlatform } from '../../../../local/host';
import { contextError, LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { requireOwnTarget, withCode } from '../calls/call_checks';
import type { LocalNativeCallContext } from '../calls/call_context';
import { failedResult } from '../calls/failed_result';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { invalidInput, readFields } from '../calls/request';
import { type NativeDirectory, type PrepareDirectory, prepareNativeDirectory } from '../calls/working_folder';
import { type NativeRunner, UnfinishedNativeRun } from '../commands/native_run';
import { buildNativeProcessEnvironment } from '../commands/process_environment';
import { ProcessPlaces } from '../commands/process_places';
import { type ProgramLookup, resolveNativeExecutable } from '../commands/program_lookup';
import { NATIVE_QUERIES, type NativeQuery, type NativeSystemToolName } from './queries';
import { QueryRun, type QuerySurroundings } from './query_run';
import { ThisSystem } from './this_system';

/** More queries at once would slow down the machine that they are about. */
const MAX_ACTIVE_QUERIES = 4;

export class NativeSystemQueryBudget extends ProcessPlaces {
  constructor() {
    super(MAX_ACTIVE_QUERIES);
  }
}

/**
 * Hosts without a budget of their own share this one. A new budget for each call would limit
 * nothing.
 */
const sharedBudget = new NativeSystemQueryBudget();

/**
 * Only the runner is required. Whatever else is left out is replaced by the real platform, lookup,
 * environment or shared budget.
 */
export interface NativeQueryHost {
  run: NativeRunner;
  budget?: NativeSystemQueryBudget;
  platform?: HostPlatform;
  resolveExecutable?: ProgramLookup;
  buildEnvironment?: typeof buildNativeProcessEnvironment;
}

export async function prepareNativeSystemOperation(
  context: LocalNativeCallContext,
  toolName: NativeSystemToolName,
  request: unknown,
  host: NativeQueryHost,
): Promise<PreparedNativeOperation> {
  // Comes first, so a context of another system is refused before its request or folder is looked
  // at.
  const platform = requireOwnPlatform(context, host.platform ?? hostPlatform());
  const {
    run,
    budget = sharedBudget,
    resolveExecutable = resolveNativeExecutable,
    buildEnvironment = buildNativeProcessEnvironment,
  } = host;
  return prepareSystemQuery(context, toolName, request, {
    budget,
    prepareDirectory: prepareNativeDirectory,
    async read(query, folder, caller) {
      const queryRun = new QueryRun({
        ...{ platform, cwd: folder.cwd, resolveExecutable, run, ...caller },
        // A function, so the environment isn't built while the query is being prepared.
        buildEnvironment: () => buildEnvironment(context),
      });
      const data = await query.read(new ThisSystem(queryRun));
      // The permission can end, or the folder be replaced, while programs run. Data read until
      // then must not be returned.
      await caller.check();
      return data;
    },
  });
}

/**
 * The cheap assertSession covers permission and cancellation, check also covers the folder, and
 * follow must wrap a run so that its failure is classified.
 */
type QueryCaller = Pick<QuerySurroundings, 'signal' | 'assertSession' | 'check' | 'follow'>;

/** A system that answers queries. */
interface QueriedSystem {
  budget: NativeSystemQueryBudget;
  prepareDirectory: PrepareDirectory;
  /** Answers a query. The folder has just been looked at. */
  read(
    query: NativeQuery,
    folder: Pick<NativeDirectory, 'cwd' | 'cwdIdentity'>,
    caller: QueryCaller,
  ): Promise<unknown>;
}

/** Preparing a query starts nothing, so it can be repeated or abandoned. */
export async function prepareSystemQuery(
  context: LocalNativeCallContext,
  toolName: NativeSystemToolName,
  request: unknown,
  system: QueriedSystem,
): Promise<PreparedNativeOperation> {
  const { snapshot, signal } = context;
  // Called again after the wait for the folder, since permission or signal can change meanwhile.
  const assertPreparing = () => {
    context.assertCurrent();
    if (signal.aborted) throw contextError('LOCAL_AGENT_CANCELLED');
  };
  assertPreparing();
  // Inherited names such as "toString" would otherwise pass as a kind of query.
  if (!Object.hasOwn(NATIVE_QUERIES, toolName)) throw invalidInput();
  const kind = NATIVE_QUERIES[toolName];
  const given = readFields(request, ['cwd', 'cwdIdentity', 'targetRef', ...kind.fields]);
  const { cwd, cwdIdentity, targetRef } = given;
  if (cwd !== undefined && typeof cwd !== 'string') throw invalidInput();
  // Settles the query's own fields before the folder is looked up, so a bad request never gets
  // that far.
  const query = kind.prepare(given);
  requireOwnTarget(targetRef, snapshot);
  const directory = await system.prepareDirectory(context, { cwd, cwdIdentity });
  assertPreparing();
  // The arguments are complete, so they can be prepared again with the same outcome. The target is
  // copied to keep the snapshot apart from later changes.
  return {
    arguments: {
      targetRef: { ...snapshot.target },
      cwd: directory.cwd,
      cwdIdentity: directory.cwdIdentity,
      ...query.arguments,
    },
    assertCurrent: directory.assertCurrent,
    reach: directory.reach,
    execute: executeOnce(context, query, directory, system),
  };
}

function executeOnce(
  context: LocalNativeCallContext,
  query: NativeQuery,
  directory: NativeDirectory,
  system: QueriedSystem,
): PreparedNativeOperation['execute'] {
  // Belongs to the operation, not to one execution, so all calls of the returned function see it.
  let isUsed = false;
  return async (signal) => {
    const assertSession = () => {
      withCode(context.assertCurrent);
      if (signal.aborted) throw contextError('LOCAL_AGENT_CANCELLED');
    };
    const check = async () => {
      assertSession();
      await directory.reach(signal);
      withCode(directory.assertCurrent);
    };
    let isOutcomeUnknown = false;
    // Passes the error on unchanged and only notes whether the outcome is unknown. A TypeError
    // from a run sets the mark; a context error does so only with the code for an unknown result.
    const follow = <T>(run: Promise<T>) =>
      run.catch((error: unknown) => {
        isOutcomeUnknown =
          !(error instanceof LocalAgentContextError) || error.code === 'LOCAL_AGENT_RESULT_UNKNOWN';
        throw error;
      });
    // Does nothing until a place is claimed, so the failure path can call it in any case.
    let release = () => {};
    try {
      await check();
      // Nothing is awaited from here until the mark is set, so two calls can't both pass. A full
      // budget throws before the mark, which leaves the operation usable for another try.
      if (isUsed) throw contextError('LOCAL_AGENT_REQUEST_CONFLICT');
      release = system.budget.claim();
      isUsed = true;
      const data = await system.read(query, directory, { signal, assertSession, check, follow });
      release();
      return { ok: true, data };
    } catch (error) {
      // The place stays taken until the program has gone, or more programs than allowed could run.
      if (error instanceof UnfinishedNativeRun) void error.gone.then(release);
      if (error instanceof UnfinishedNativeRun || isOutcomeUnknown) throw error;
      release();
      return failedResult(localAgentContextErrorCode(error));
    }
  };
}

/** Fails for a shell in WSL and for one of another machine, which can't answer for this machine. */
function requireOwnPlatform(
  { environment }: LocalNativeCallContext,
  host: HostPlatform | undefined,
): HostPlatform {
  const { environmentKind, distribution, platform, hostPlatform: machine } = environment;
  const isOwn = environmentKind === 'native' && !distribution && platform === host && machine === host;
  // Without the test for a missing host, an unknown platform on both sides would count as equal.
  if (!host || !isOwn) throw contextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  return host;
}
