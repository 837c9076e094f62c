/** Reads what a run has stored about its work on this machine. A record is exactly right, or refused. */

import { asUuid, CONTROL } from '../../../local/checks';
import { LOCAL_AGENT_CONTEXT_CODES } from '../../../rules/local_agent_codes';
import { AGENT_PERMISSION_MODES } from '../../../rules/permission_modes';
import { hasExactKeys } from '../../../rules/records';
import type { AgentLocalResourceRef } from '../../../types/agent_resource';
import type {
  LocalExecutionSnapshot,
  LocalPathStyle,
  LocalSessionState,
} from '../../../types/local_agent_session';
import { parseJson } from '../../parse_json';
import { LocalAgentContextError } from './local_errors';
import { asLocalTarget, isLocalAgentPath } from './local_target';

/** Most environments that one run can have. */
const MAX_SESSIONS = 16;
const MAX_DISTRIBUTION_LENGTH = 256;

/**
 * A record that lacks one of these or has one more is refused whole, so a change to this list also
 * settles whether rows already stored can still be read.
 */
const SNAPSHOT_FIELDS = [
  'schemaVersion',
  'sessionId',
  'target',
  'environmentRevision',
  'environmentKind',
  'platform',
  'pathStyle',
  'distribution',
  'shellId',
  'shellFamily',
  'initialCwd',
  'cwdSource',
  'permissionMode',
  'authorizationEpoch',
] as const;
const STATE_FIELDS = ['schemaVersion', 'sessionId', 'target', 'state', 'outcome', 'reasonCode'] as const;

const PLATFORMS = ['windows', 'macos', 'linux'] as const;
const WINDOWS_SHELLS = ['powershell', 'cmd'] as const;
/**
 * 'powershell' is in both lists, so it doesn't tell the platform, while 'cmd' is refused outside
 * Windows.
 */
const POSIX_SHELLS = ['bash', 'zsh', 'sh', 'powershell'] as const;
const CWD_SOURCES = ['explicit', 'terminal', 'default'] as const;
/**
 * 'closed' is left out, since it is the one state that comes with an outcome.
 * parseLocalSessionState handles it apart.
 */
const OPEN_STATES = ['preparing', 'ready', 'stopping'] as const;
const OUTCOMES = ['completed', 'failed', 'cancelled', 'unknown'] as const;

export function parseLocalExecutionSnapshots(value: unknown): LocalExecutionSnapshot[] {
  return parseEach(value, parseSnapshot);
}

export function parseLocalSessionStates(value: unknown): LocalSessionState[] {
  return parseEach(value, parseLocalSessionState);
}

/** The snapshots in the row of a run. */
export const storedLocalExecutions = ({ localExecutions }: { localExecutions: string | null }) =>
  parseLocalExecutionSnapshots(parseJson(localExecutions || '[]'));

/**
 * A column that is null or empty reads as no states and isn't refused. Other text must hold a
 * valid list.
 */
export const storedLocalSessionStates = ({ localSessionStates }: { localSessionStates: string | null }) =>
  parseLocalSessionStates(parseJson(localSessionStates || '[]'));

export function parseLocalSessionState(value: unknown): LocalSessionState {
  const fields = hasExactKeys(value, STATE_FIELDS) ? value : refuse();
  const { reasonCode } = fields;
  const isClosed = fields.state === 'closed';
  // An outcome belongs to 'closed' alone: 'ready' with 'completed' is refused because only null is
  // allowed there, and 'closed' with null because OUTCOMES doesn't hold it. A reason may stand
  // with any accepted state, but only as a known code, not as free text.
  return {
    schemaVersion: fields.schemaVersion === 1 ? 1 : refuse(),
    sessionId: asUuid(fields.sessionId) ?? refuse(),
    target: asLocalTarget(fields.target) ?? refuse(),
    state: isClosed ? 'closed' : oneOf(OPEN_STATES, fields.state),
    outcome: isClosed ? oneOf(OUTCOMES, fields.outcome) : oneOf([null], fields.outcome),
    reasonCode: reasonCode === null ? null : oneOf(LOCAL_AGENT_CONTEXT_CODES, reasonCode),
  };
}

/**
 * The kind settles which platforms are possible, and the platform settles the path style and the
 * shells. The stored values must then agree with what was derived. For 'wsl' only 'linux' passes,
 * which gives 'posix', so a stored 'windows' path style is refused and initialCwd is checked as a
 * posix path.
 */
function parseSnapshot(value: unknown): LocalExecutionSnapshot {
  const fields = hasExactKeys(value, SNAPSHOT_FIELDS) ? value : refuse();
  const { distribution, initialCwd } = fields;
  const isWsl = oneOf(['native', 'wsl'], fields.environmentKind) === 'wsl';
  const platform = isWsl ? oneOf(['linux'], fields.platform) : oneOf(PLATFORMS, fields.platform);
  const pathStyle: LocalPathStyle = platform === 'windows' ? 'windows' : 'posix';
  const shells = platform === 'windows' ? WINDOWS_SHELLS : POSIX_SHELLS;
  return {
    schemaVersion: fields.schemaVersion === 1 ? 1 : refuse(),
    sessionId: asUuid(fields.sessionId) ?? refuse(),
    target: asLocalTarget(fields.target) ?? refuse(),
    environmentRevision: positive(fields.environmentRevision),
    environmentKind: isWsl ? 'wsl' : 'native',
    platform,
    pathStyle: oneOf([pathStyle], fields.pathStyle),
    distribution: isWsl ? distributionName(distribution) : oneOf([null], distribution),
    shellId: asUuid(fields.shellId) ?? refuse(),
    shellFamily: oneOf(shells, fields.shellFamily),
    initialCwd: isLocalAgentPath(initialCwd, pathStyle) ? initialCwd : refuse(),
    cwdSource: oneOf(CWD_SOURCES, fields.cwdSource),
    permissionMode: oneOf(AGENT_PERMISSION_MODES, fields.permissionMode),
    authorizationEpoch: positive(fields.authorizationEpoch),
  };
}

interface Session {
  sessionId: string;
  target: AgentLocalResourceRef;
}

/** A run has one session in each of its environments. */
function parseEach<T extends Session>(value: unknown, parse: (entry: unknown) => T): T[] {
  if (!Array.isArray(value) || value.length > MAX_SESSIONS) refuse();
  // Array.from calls parse for holes too, with undefined, which is then refused. The map method
  // would skip them.
  const sessions = Array.from(value, parse);
  const isDouble = (keys: string[]) => new Set(keys).size < keys.length;
  // Taken after parsing, when the ids have one spelling. Targets are compared as text, because a
  // Set would count two equal objects as different.
  const targets = sessions.map(({ target }) => JSON.stringify(target));
  if (isDouble(targets) || isDouble(sessions.map(({ sessionId }) => sessionId))) refuse();
  return sessions;
}

/**
 * The comparison converts nothing, so the text '1' doesn't pass for the number 1. The const type
 * parameter keeps the literal types of a list written in place, such as ['native', 'wsl'].
 */
function oneOf<const T>(allowed: readonly T[], value: unknown): T {
  return allowed.includes(value as T) ? (value as T) : refuse();
}

function positive(value: unknown): number {
  return Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : refuse();
}

function distributionName(value: unknown): string {
  const isName = typeof value === 'string' && value !== '' && value.length <= MAX_DISTRIBUTION_LENGTH;
  return isName && !CONTROL.test(value) ? value : refuse();
}

/**
 * The return type never lets this stand in for a value after ?? or in a conditional. It also lets
 * TypeScript take value as an array after the first check in parseEach.
 */
function refuse(): never {
  throw new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
}
