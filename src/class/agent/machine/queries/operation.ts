import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import { LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { requireOwnTarget, withCode } from '../call_checks';
import type { LocalNativeCallContext } from '../call_context';
import { failedResult } from '../failed_result';
import { type HostPlatform, hostPlatform } from '../host';
import { type NativeRunner, UnfinishedNativeRun } from '../native_run';
import type { PreparedNativeOperation } from '../prepared_operation';
import { buildNativeProcessEnvironment } from '../process_environment';
import { ProcessPlaces } from '../process_places';
import { type ProgramLookup, resolveNativeExecutable } from '../program_lookup';
import { invalidInput, readFields } from '../request';
import { type NativeDirectory, prepareNativeDirectory } from '../working_folder';
import { NATIVE_QUERIES, type NativeQuery, type NativeSystemToolName } from './queries';
import { QueryRun } from './query_run';

/** More would make the machine slow that they are to tell about. */
const MAX_ACTIVE_QUERIES = 4;

export class NativeSystemQueryBudget extends ProcessPlaces {
  constructor() {
    super(MAX_ACTIVE_QUERIES);
  }
}

const sharedBudget = new NativeSystemQueryBudget();

export interface NativeQueryHost {
  run: NativeRunner;
  budget?: NativeSystemQueryBudget;
  platform?: HostPlatform;
  resolveExecutable?: ProgramLookup;
  buildEnvironment?: typeof buildNativeProcessEnvironment;
}

/** Starts nothing, so that it can be repeated and dropped. */
export async function prepareNativeSystemOperation(
  context: LocalNativeCallContext,
  toolName: NativeSystemToolName,
  request: unknown,
  host: NativeQueryHost,
): Promise<PreparedNativeOperation> {
  const { snapshot, signal } = context;
  const assertPreparing = () => {
    context.assertCurrent();
    if (signal.aborted) throw failure('LOCAL_AGENT_CANCELLED');
  };
  assertPreparing();
  const platform = requireOwnPlatform(context, host.platform ?? hostPlatform());
  if (!Object.hasOwn(NATIVE_QUERIES, toolName)) throw invalidInput();
  const kind = NATIVE_QUERIES[toolName];
  const given = readFields(request, ['cwd', 'cwdIdentity', 'targetRef', ...kind.fields]);
  const { cwd, cwdIdentity, targetRef } = given;
  if (cwd !== undefined && typeof cwd !== 'string') throw invalidInput();
  const query = kind.prepare(given);
  requireOwnTarget(targetRef, snapshot);
  const directory = await prepareNativeDirectory(context, { cwd, cwdIdentity });
  assertPreparing();
  return {
    arguments: {
      targetRef: { ...snapshot.target },
      cwd: directory.cwd,
      cwdIdentity: directory.cwdIdentity,
      ...query.arguments,
    },
    assertCurrent: directory.assertCurrent,
    reach: directory.reach,
    execute: executeOnce(context, platform, query, directory, host),
  };
}

function executeOnce(
  context: LocalNativeCallContext,
  platform: HostPlatform,
  query: NativeQuery,
  directory: NativeDirectory,
  {
    run,
    budget = sharedBudget,
    resolveExecutable = resolveNativeExecutable,
    buildEnvironment = buildNativeProcessEnvironment,
  }: NativeQueryHost,
): PreparedNativeOperation['execute'] {
  let isUsed = false;
  return async (signal) => {
    const assertSession = () => {
      withCode(context.assertCurrent);
      if (signal.aborted) throw failure('LOCAL_AGENT_CANCELLED');
    };
    const check = async () => {
      assertSession();
      await directory.reach(signal);
      withCode(directory.assertCurrent);
    };
    const queryRun = new QueryRun({
      platform,
      cwd: directory.cwd,
      signal,
      buildEnvironment: () => buildEnvironment(context),
      resolveExecutable,
      run,
      assertSession,
      check,
    });
    let release = () => {};
    try {
      await check();
      if (isUsed) throw failure('LOCAL_AGENT_REQUEST_CONFLICT');
      release = budget.claim();
      isUsed = true;
      const data = await query.read(queryRun);
      await check();
      release();
      return { ok: true, data };
    } catch (error) {
      if (queryRun.isOutcomeUnknown) {
        if (error instanceof UnfinishedNativeRun) void error.gone.then(release);
        throw error;
      }
      release();
      return failedResult(localAgentContextErrorCode(error));
    }
  };
}

/** A shell in WSL, or one of another machine, never answers for this one. */
function requireOwnPlatform(
  { environment }: LocalNativeCallContext,
  host: HostPlatform | undefined,
): HostPlatform {
  const { environmentKind, distribution, platform, hostPlatform: machine } = environment;
  const isOwn = environmentKind === 'native' && !distribution && platform === host && machine === host;
  if (!host || !isOwn) throw failure('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  return host;
}

const failure = (code: LocalAgentContextCode) => new LocalAgentContextError(code);
