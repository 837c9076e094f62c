/**
 * What the tools that compare and copy texts between resources have in common. Each text is stored with the
 * run first.
 */

import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { type AgentCapability, hasAgentCapabilities } from '../../../rules/agent_capabilities';
import { agentResourceRefKey, parseAgentResourceRef } from '../policy/resource_refs';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { sha256Of } from '../resources/file_content';
import { RESOURCE_TRANSFER_MAX_BYTES, validateResourcePath } from '../resources/file_input';
import { decodeWhole, notText } from '../resources/file_text';
import { schemaOf } from './schema';
import { type RemoteText, readInItsEncoding } from './server/whole_text';
import type { AgentTool, AgentToolContext } from './tool';
import { readArtifactText } from './whole_artifact';

export type FileRef = { kind: 'terminal' | 'ftp'; connectionId: string };

/**
 * Spread over the same two kinds are this list, `FileRef`, the `enum` in `FILE_REF` and the check
 * in `parseFileRef`; a further kind has to be added to all four.
 */
export const BETWEEN_FILES = {
  version: '1.0.0',
  targetKinds: ['terminal', 'ftp'],
  executionAdapterIds: ['remote-linux-ssh', 'remote-linux-sftp', 'ftp'],
} satisfies Partial<AgentTool>;

export const FILE_PATH = { type: 'string', minLength: 1, maxLength: 4096 };
export const FILE_REF = schemaOf(
  {
    kind: { type: 'string', enum: ['terminal', 'ftp'] },
    connectionId: { type: 'string', minLength: 1, maxLength: 128 },
  },
  ['kind', 'connectionId'],
);

export function parseFileRef(value: unknown, field: string): FileRef {
  const ref = parseAgentResourceRef(value, field);
  // The check also narrows the type, so that `ref.kind` fits `FileRef` below.
  if (ref.kind !== 'terminal' && ref.kind !== 'ftp')
    throw new Refusal(say('AGENT_NO_FILE_RESOURCE', { field }));
  return { kind: ref.kind, connectionId: ref.connectionId };
}

/**
 * Refuses unless the resource is bound to the call and has the capability. References are compared
 * by key, as equal ones may be different objects. An unbound resource and an incapable one get the
 * same refusal.
 */
export function requireCapability(
  { boundResources }: AgentToolContext,
  ref: FileRef,
  capability: AgentCapability,
): void {
  const key = agentResourceRefKey(ref);
  const resource = boundResources.find((bound) => agentResourceRefKey(bound.ref) === key);
  if (!resource || !hasAgentCapabilities(resource, [capability]))
    throw new Refusal(say('AGENT_RESOURCE_INCAPABLE', { key, capability }));
}

interface ResourceText {
  ref: FileRef;
  path: unknown;
  type: string;
  /** The text, if it is known already. */
  known?: Pick<RemoteText, 'content' | 'encoding'> | undefined;
}

/** Reads a text, stores it with the run and gives it as it was stored. */
export async function keepText(context: AgentToolContext, { ref, path: file, type, known }: ResourceText) {
  // The path is checked even if the text is known already, since it is part of the result.
  const path = validateResourcePath(file);
  const { content, encoding } = known ?? (await readResource(context, ref, path));
  const { runId, toolCallId } = context;
  const options = { type, maxBytes: RESOURCE_TRANSFER_MAX_BYTES };
  const kept = await new DatabaseAgentArtifactStore().storeText(runId, toolCallId, content, options);
  const { id: artifactId, sizeBytes: bytes, sha256 } = kept;
  // The text is read back, so that callers work with what was really stored and not with what was
  // sent to the store.
  const { text } = await readArtifactText(runId, artifactId, RESOURCE_TRANSFER_MAX_BYTES);
  // `Buffer.from` encodes as UTF-8. The hash is thus that of the stored text, which differs from
  // the one `readResource` gives if the file has another encoding.
  if ((await sha256Of(Buffer.from(text))) !== sha256)
    throw new Refusal('persisted resource Artifact failed SHA-256 verification');
  return { ref, path, bytes, sha256, artifactId, encoding, text };
}

/** Reads a text file of a resource in the file's own encoding. */
export async function readResource(
  context: AgentToolContext,
  ref: FileRef,
  path: string,
  { maxBytes = RESOURCE_TRANSFER_MAX_BYTES, words }: { maxBytes?: number; words?: readonly string[] } = {},
): Promise<RemoteText> {
  // A copy of the context that points at `ref` instead of the call's own target and asks for
  // nothing but reading, even if the tool itself also writes.
  const side = { ...context, targetRef: ref, requiredCapabilities: ['file.read'] as const };
  if (ref.kind === 'terminal')
    return readInItsEncoding(side, path, maxBytes, { timeoutMs: 60_000, ...(words && { words }) });
  // FTP gives bare bytes, so decoding happens here. The hash below is taken from these bytes,
  // before decoding, and so describes the file as it lies on the site.
  const bytes = await context.executionRouter.fetch(side, ref, 'file.read', path, maxBytes);
  const read = await decodeWhole(bytes, words);
  if (!read) throw notText();
  return { content: read.text, sha256: await sha256Of(bytes), encoding: read.encoding };
}
