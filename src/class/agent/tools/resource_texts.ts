/** Texts of several resources of a run, which pass through its own store on their way. */
import { Refusal } from '../../../common/errors';
import { type AgentCapability, hasAgentCapabilities } from '../../../rules/agent_capabilities';
import { agentResourceRefKey, parseAgentResourceRef } from '../policy/resource_refs';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { sha256Of } from '../resources/file_content';
import { RESOURCE_TRANSFER_MAX_BYTES, validateResourcePath } from '../resources/file_input';
import { notUtf8 } from '../resources/utf8_page';
import { schemaOf } from './schema';
import { readRemoteFile } from './server/whole_file';
import type { AgentTool, AgentToolContext } from './tool';
import { readArtifactText } from './whole_artifact';

export type FileRef = { kind: 'terminal' | 'ftp'; connectionId: string };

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
  if (ref.kind !== 'terminal' && ref.kind !== 'ftp') throw new Refusal(`${field} must be a file resource`);
  return { kind: ref.kind, connectionId: ref.connectionId };
}

export function requireCapability(
  { boundResources }: AgentToolContext,
  ref: FileRef,
  capability: AgentCapability,
): void {
  const key = agentResourceRefKey(ref);
  const resource = boundResources.find((bound) => agentResourceRefKey(bound.ref) === key);
  if (!resource || !hasAgentCapabilities(resource, [capability]))
    throw new Refusal(`resource ${key} lacks required capability: ${capability}`);
}

interface ResourceText {
  ref: FileRef;
  path: unknown;
  type: string;
  /** Where it is known already. */
  content?: string | undefined;
}

/** Reads a text and keeps it for the run. What is given is what was kept. */
export async function keepText(context: AgentToolContext, { ref, path: file, type, ...known }: ResourceText) {
  const path = validateResourcePath(file);
  const content = known.content ?? (await readText(context, ref, path));
  const { runId, toolCallId } = context;
  const options = { type, maxBytes: RESOURCE_TRANSFER_MAX_BYTES };
  const kept = await new DatabaseAgentArtifactStore().storeText(runId, toolCallId, content, options);
  const { id: artifactId, sizeBytes: bytes, sha256 } = kept;
  const { text } = await readArtifactText(runId, artifactId, RESOURCE_TRANSFER_MAX_BYTES);
  if ((await sha256Of(Buffer.from(text))) !== sha256)
    throw new Refusal('persisted resource Artifact failed SHA-256 verification');
  return { ref, path, bytes, sha256, artifactId, text };
}

export async function readText(
  context: AgentToolContext,
  ref: FileRef,
  path: string,
  maxBytes = RESOURCE_TRANSFER_MAX_BYTES,
): Promise<string> {
  if (ref.kind === 'terminal') {
    const side = { ...context, targetRef: ref, requiredCapabilities: ['file.read'] as const };
    return (await readRemoteFile(side, path, maxBytes, 60_000)).content;
  }
  const { executionRouter } = context;
  const page = await executionRouter.read(context, ref, 'file.read', path, 0, maxBytes);
  if (page.sizeBytes > maxBytes) throw new Refusal(`file exceeds ${maxBytes} bytes`);
  // Only a character without its end can be missing.
  if (!page.eof) throw notUtf8();
  // A page counts the byte order mark without giving it.
  const hasMark = page.bytesRead > Buffer.byteLength(page.content);
  return hasMark ? `\ufeff${page.content}` : page.content;
}
