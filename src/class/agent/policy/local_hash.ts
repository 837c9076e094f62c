/** The digests by which an approval on this machine is bound to exactly one call. */

import { sha256 } from '../../../common/digest';
import type { LocalExecutionClass } from '../../../rules/agent_permissions';
import { isPlainRecord } from '../../../rules/records';
import type { LocalExecutionSnapshot, LocalPathStyle } from '../../../types/local_agent_session';
import { LocalAgentContextError } from './local_errors';
import { isLocalAgentPath } from './local_target';

/** These limits are far above what any tool takes. They keep a broken caller from holding up the program. */
const MAX_TEXT_BYTES = 1024 * 1024;
const MAX_VALUES = 16_384;
/** This also ends the walk through a record that holds itself. */
const MAX_DEPTH = 32;

interface CalledTool {
  toolName: string;
  toolVersion: string;
  executionClass: LocalExecutionClass;
}

/**
 * The digest of all that an approval stands for. It is stored, so the same call must always give the same
 * one.
 */
export function hashLocalCall(
  runId: string,
  session: LocalExecutionSnapshot,
  { toolName, toolVersion, executionClass }: CalledTool,
  args: Record<string, unknown>,
): string {
  const { sessionId, target, environmentRevision, authorizationEpoch, permissionMode, pathStyle } = session;
  return hashStrictJson({
    ...{ schemaVersion: 1, runId, sessionId, target, environmentRevision, authorizationEpoch },
    ...{ permissionMode, toolName, toolVersion, executionClass },
    argumentHash: hashLocalAgentPermissionArguments(args, pathStyle),
  });
}

/**
 * The digest of all arguments as they will be used. Paths must be absolute, so that none depends on where it
 * is read.
 */
export function hashLocalAgentPermissionArguments(
  normalizedArguments: unknown,
  pathStyle: LocalPathStyle,
): string {
  if (!isPlainRecord(normalizedArguments)) throw invalidInput();
  const digest = hashStrictJson({ pathStyle, arguments: normalizedArguments });
  const { cwd, path } = normalizedArguments;
  if (!isLocalAgentPath(cwd, pathStyle)) throw invalidInput();
  if (path !== undefined && !isLocalAgentPath(path, pathStyle)) throw invalidInput();
  return digest;
}

/**
 * Equal data gives the same digest, whatever the order of members. What JSON can't hold unchanged is refused.
 */
function hashStrictJson(value: unknown): string {
  let values = 0;
  let textBytes = 0;
  const text = (part: string) => {
    textBytes += Buffer.byteLength(part);
    if (textBytes > MAX_TEXT_BYTES) throw invalidInput();
    return JSON.stringify(part);
  };
  const write = (part: unknown, depth: number): string => {
    values += 1;
    if (values > MAX_VALUES || depth > MAX_DEPTH) throw invalidInput();
    if (typeof part === 'string') return text(part);
    if (part === null || typeof part === 'boolean') return String(part);
    if (typeof part === 'number' && Number.isFinite(part) && !Object.is(part, -0)) return String(part);
    if (Array.isArray(part)) {
      const items = Array.from({ length: part.length }, (_, index) =>
        write(plainMember(part, String(index)), depth + 1),
      );
      // A list may have no members beside its items and its length.
      if (Reflect.ownKeys(part).length !== items.length + 1) throw invalidInput();
      return `[${items.join()}]`;
    }
    if (!isPlainRecord(part) || Object.getOwnPropertySymbols(part).length > 0) throw invalidInput();
    const members = Object.getOwnPropertyNames(part)
      .sort()
      .map((name) => `${text(name)}:${write(plainMember(part, name), depth + 1)}`);
    return `{${members.join()}}`;
  };
  return sha256(write(value, 0));
}

/** A getter could answer otherwise when the call is carried out. */
function plainMember(of: object, key: string): unknown {
  const member = Object.getOwnPropertyDescriptor(of, key);
  if (!member?.enumerable || !('value' in member)) throw invalidInput();
  return member.value;
}

const invalidInput = () => new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
