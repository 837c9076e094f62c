/**
 * Whether a call on this machine may be carried out: asked when it is prepared, when the person approves it and
 * again right before it runs. Each time the facts are read anew, so that nothing runs which an approval, given
 * under other circumstances, seems to cover.
 */
import type {
  AgentGrantScope,
  AgentPolicyDecision,
  LocalExecutionClass,
} from '../../../rules/agent_permissions';
import type { LocalAgentPermissionCode } from '../../../rules/local_agent_codes';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import { hasExactKeys, isPlainRecord } from '../../../rules/records';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import type { LocalPathStyle } from '../../../types/local_agent_session';
import { isSha256 } from '../../digest';
import { asUuid } from '../../local/checks';
import { LocalAgentPermissionError } from './local_errors';
import { hashLocalAgentPermissionArguments, hashStrictJson } from './local_hash';
import {
  allowedLocalAgentGrantScopes,
  assertLocalAgentGrantScope,
  decideByLocalClass,
  isExecutionClass,
  isPermissionMode,
} from './local_permissions';
import { asLocalTarget } from './local_target';

export interface LocalAgentTool {
  name: string;
  version: string;
  executionClass: LocalExecutionClass;
  /**
   * Left out, this isn't the same as an empty list: without it, a class that can be approved still
   * offers 'once', while an empty list offers no scope, and a call that would ask is then denied.
   */
  approvalScopes?: readonly AgentGrantScope[] | undefined;
}

/** A call as it will be carried out. Only the main process makes one. */
export interface LocalAgentResolvedCall {
  runId: string;
  callId: string;
  sessionId: string;
  target: AgentLocalResourceRef;
  environmentRevision: number;
  authorizationEpoch: number;
  permissionMode: AgentPermissionMode;
  pathStyle: LocalPathStyle;
  tool: LocalAgentTool;
  normalizedArguments: Record<string, unknown>;
}

/** What holds at this moment for the session that the call belongs to. */
export interface LocalAgentFacts
  extends Pick<
    LocalAgentResolvedCall,
    | 'runId'
    | 'sessionId'
    | 'target'
    | 'environmentRevision'
    | 'authorizationEpoch'
    | 'permissionMode'
    | 'pathStyle'
  > {
  /** As it is registered now. */
  tool: LocalAgentTool | undefined;
  runActive: boolean;
  sessionReady: boolean;
  environmentAvailable: boolean;
  capabilityAvailable: boolean;
  hardConstraintsValid: boolean;
}

/** Never waits, so that it can be asked at the last moment. Throws when the call no longer stands. */
export type LocalAgentAuthority = (call: LocalAgentResolvedCall) => LocalAgentFacts;

/**
 * hasExactKeys holds a binding to these names, so they must stay equal to the members of
 * LocalAgentPermissionBinding. The call's id is left out, which lets a later equal call give the
 * same digest. The path style counts too, but by way of argumentHash.
 */
const BINDING_FIELDS = [
  'schemaVersion',
  'runId',
  'sessionId',
  'target',
  'environmentRevision',
  'authorizationEpoch',
  'permissionMode',
  'toolName',
  'toolVersion',
  'executionClass',
  'argumentHash',
] as const;

/** All that an approval stands for. */
interface LocalAgentPermissionBinding {
  schemaVersion: 1;
  runId: string;
  sessionId: string;
  target: AgentLocalResourceRef;
  environmentRevision: number;
  authorizationEpoch: number;
  permissionMode: AgentPermissionMode;
  toolName: string;
  toolVersion: string;
  executionClass: LocalExecutionClass;
  argumentHash: string;
}

type BoundCall = Omit<LocalAgentPermissionBinding, 'argumentHash'>;

const MAX_NAME_LENGTH = 256;
const MAX_VERSION_LENGTH = 128;

/** What is stored of a call that waits for the person. */
interface PendingLocalApproval {
  runId: string;
  callId: string;
  status: string;
  approval: string;
  /** The person has seen what they approve. */
  previewAvailable: boolean;
  scope?: AgentGrantScope | undefined;
}

interface LocalAgentPermissionGrant {
  status: string;
  scope: string;
  /** ISO 8601; empty for one that doesn't end. */
  expiresAt: string;
  /**
   * Despite its name, this holds the digest of the whole binding, as
   * hashLocalAgentPermissionBinding gives it, not that of the arguments alone.
   */
  argumentHash: string;
}

/**
 * The order of the checks settles which code the caller gets when several things have changed. The
 * form of the call has to be checked before isSameSession: asUuid and asLocalTarget give no value
 * for something malformed, so two malformed ids would otherwise count as equal.
 */
export function createLocalAgentPermissionBinding(
  call: LocalAgentResolvedCall,
  authority: LocalAgentAuthority | undefined,
): LocalAgentPermissionBinding {
  const facts = readFacts(call, authority);
  if (!facts.runActive || !facts.sessionReady) throw denied('LOCAL_AGENT_CONTEXT_EXPIRED');
  const bound = requireWellFormed(call);
  if (!isSameSession(call, facts)) throw denied('LOCAL_AGENT_CONTEXT_MISMATCH');
  if (!isSameTool(call.tool, facts.tool)) throw denied('LOCAL_AGENT_PERMISSION_DENIED');
  if (call.environmentRevision !== facts.environmentRevision) throw denied('LOCAL_AGENT_ENVIRONMENT_CHANGED');
  if (call.authorizationEpoch !== facts.authorizationEpoch) throw denied('LOCAL_AGENT_AUTHORIZATION_REVOKED');
  if (!facts.environmentAvailable) throw denied('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  if (!facts.capabilityAvailable) throw denied('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  if (!facts.hardConstraintsValid) throw denied('LOCAL_AGENT_PERMISSION_DENIED');
  // Taken last, so that a call which the facts already refuse costs no walk through its arguments.
  // This step can refuse too, for example for a relative path.
  const argumentHash = hashLocalAgentPermissionArguments(call.normalizedArguments, call.pathStyle);
  return { ...bound, argumentHash };
}

/**
 * The binding can be one made earlier, so it is checked again here. A member too many must be
 * refused, since requireBound copies all it is given and the extra member would enter the digest.
 */
export function hashLocalAgentPermissionBinding(binding: LocalAgentPermissionBinding): string {
  if (!hasExactKeys(binding, BINDING_FIELDS) || !isSha256(binding.argumentHash)) throw invalidInput();
  return hashStrictJson({ ...requireBound(binding), argumentHash: binding.argumentHash });
}

export function evaluateLocalAgentPermission(
  call: LocalAgentResolvedCall,
  authority: LocalAgentAuthority | undefined,
): AgentPolicyDecision {
  // Only the checks matter here, and the binding is dropped. A call that no longer stands throws,
  // so 'deny' means that the policy itself refuses it.
  createLocalAgentPermissionBinding(call, authority);
  return decide(call);
}

/** Only an approval of equal calls can cover a later one, and only for changes that stay within bounds. */
export function matchLocalAgentPermissionGrant(
  grant: LocalAgentPermissionGrant,
  call: LocalAgentResolvedCall,
  authority: LocalAgentAuthority | undefined,
  now: number,
): boolean {
  const binding = createLocalAgentPermissionBinding(call, authority);
  // An end at exactly now has passed, and a date that can't be read gives NaN, which is never
  // greater than now, so such a grant covers nothing. A call that the mode already allows gives
  // false too, since it needs no grant.
  return (
    decide(call) === 'ask' &&
    allowedScopes(call).includes('call_signature') &&
    grant.status === 'active' &&
    grant.scope === 'call_signature' &&
    (grant.expiresAt === '' || Date.parse(grant.expiresAt) > now) &&
    grant.argumentHash === hashLocalAgentPermissionBinding(binding)
  );
}

/** Throws unless the person can still approve exactly what was put before them. */
export function validateLocalAgentApproval(
  binding: LocalAgentPermissionBinding,
  call: LocalAgentResolvedCall,
  authority: LocalAgentAuthority | undefined,
  pending: PendingLocalApproval,
): void {
  const current = createLocalAgentPermissionBinding(call, authority);
  const isThisCall = pending.runId === call.runId && pending.callId === call.callId;
  if (!isThisCall || pending.status !== 'waiting_approval' || pending.approval !== 'pending')
    throw denied('LOCAL_AGENT_CONTEXT_MISMATCH');
  if (!pending.previewAvailable) throw denied('LOCAL_AGENT_CONTEXT_EXPIRED');
  // The first step has only shown that the call agrees with the present facts. This compares it
  // with what was put before the person: if the binding holds authorizationEpoch 3 while call and
  // facts are both at 4, the first step passes and the digests differ here.
  if (hashLocalAgentPermissionBinding(binding) !== hashLocalAgentPermissionBinding(current))
    throw denied('LOCAL_AGENT_CONTEXT_MISMATCH');
  if (decide(call) !== 'ask') throw denied('LOCAL_AGENT_PERMISSION_DENIED');
  // An approval without a scope counts as 'once', and even that is refused if the tool declares
  // scopes without it.
  assertLocalAgentGrantScope(call.tool.executionClass, pending.scope ?? 'once', call.tool.approvalScopes);
}

/**
 * Reads the mode and the class from the call itself, which is right only after
 * createLocalAgentPermissionBinding has found both equal to the facts. The callers here keep that
 * order.
 */
function decide({ tool, permissionMode }: LocalAgentResolvedCall): AgentPolicyDecision {
  return decideByLocalClass(tool.executionClass, permissionMode, tool.approvalScopes);
}

function allowedScopes({ tool }: { tool: LocalAgentTool }): AgentGrantScope[] {
  return allowedLocalAgentGrantScopes(tool.executionClass, tool.approvalScopes);
}

function readFacts(
  call: LocalAgentResolvedCall,
  authority: LocalAgentAuthority | undefined,
): LocalAgentFacts {
  if (!authority) throw denied('LOCAL_AGENT_CALLER_INVALID');
  try {
    return authority(call);
  } catch (error) {
    // Whatever has ended the session, the caller may no longer act.
    throw error instanceof LocalAgentPermissionError ? error : denied('LOCAL_AGENT_CALLER_INVALID');
  }
}

function isSameSession(call: LocalAgentResolvedCall, facts: LocalAgentFacts): boolean {
  return (
    call.runId === facts.runId &&
    asUuid(call.sessionId) === asUuid(facts.sessionId) &&
    JSON.stringify(asLocalTarget(call.target)) === JSON.stringify(asLocalTarget(facts.target)) &&
    call.permissionMode === facts.permissionMode &&
    call.pathStyle === facts.pathStyle
  );
}

/**
 * Compares the scopes that can take effect, not those declared: for a 'bounded_mutation' tool, no
 * declared list and ['once'] both give "once" and count as the same. A tool that is no longer
 * registered can't match, as requireWellFormed has already made sure that tool.name is a nonempty
 * text.
 */
function isSameTool(tool: LocalAgentTool, current: LocalAgentTool | undefined): boolean {
  return (
    tool.name === current?.name &&
    tool.version === current.version &&
    tool.executionClass === current.executionClass &&
    allowedScopes({ tool }).join() === allowedScopes({ tool: current }).join()
  );
}

function requireWellFormed(call: LocalAgentResolvedCall): BoundCall {
  const { tool, pathStyle } = call;
  if (!isText(call.callId, MAX_NAME_LENGTH) || !isPlainRecord(tool)) throw invalidInput();
  if (pathStyle !== 'posix' && pathStyle !== 'windows') throw invalidInput();
  return requireBound({
    schemaVersion: 1,
    runId: call.runId,
    sessionId: call.sessionId,
    target: call.target,
    environmentRevision: call.environmentRevision,
    authorizationEpoch: call.authorizationEpoch,
    permissionMode: call.permissionMode,
    toolName: tool.name,
    toolVersion: tool.version,
    executionClass: tool.executionClass,
  });
}

/** Gives the ids in the one spelling that has one digest. */
function requireBound(fields: BoundCall): BoundCall {
  const sessionId = asUuid(fields.sessionId);
  const target = asLocalTarget(fields.target);
  const isValid =
    fields.schemaVersion === 1 &&
    isText(fields.runId, MAX_NAME_LENGTH) &&
    isText(fields.toolName, MAX_NAME_LENGTH) &&
    isText(fields.toolVersion, MAX_VERSION_LENGTH) &&
    isCount(fields.environmentRevision) &&
    isCount(fields.authorizationEpoch) &&
    isPermissionMode(fields.permissionMode) &&
    isExecutionClass(fields.executionClass);
  if (!sessionId || !target || !isValid) throw invalidInput();
  // sessionId and target come after the spread, so that the normalized spelling replaces the given
  // one. Otherwise an id in capitals would give another digest than the same id in small letters.
  return { ...fields, sessionId, target };
}

const isText = (value: unknown, limit: number) =>
  typeof value === 'string' && value !== '' && value.length <= limit;
/**
 * Counts start at 1. A number past the safe range is refused, since two neighbours there can
 * compare as equal.
 */
const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0;

const denied = (code: LocalAgentPermissionCode) => new LocalAgentPermissionError(code);
const invalidInput = () => denied('LOCAL_AGENT_INVALID_INPUT');
