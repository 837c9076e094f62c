import { computedAsync } from '@vueuse/core';
import { ref } from 'vue';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import type { AgentFindings, ShownFile } from '../../../types/agent_findings';
import { useAgentSession } from '../../stores/agent_session/agent_session';
import { read } from '../../stores/agent_session/calls';
import { recordOf, textOf } from './run_steps';

/** Of a text at once. More would take seconds to draw. */
const PART_CHARS = 192_000;

/** Of a text that is too long to be shown at once: where in it the part lies that is. */
export interface ShownPart {
  from: number;
  to: number;
  total: number;
}

/** What a call names only by an id, as further arguments of it. */
interface NamedArguments {
  arguments: Record<string, unknown>;
  /** With their texts. */
  files?: ShownFile[];
  part?: ShownPart;
}

const UPLOADS = ['file_upload_artifact', 'ftp_upload_artifact'];

/** `named` is undefined until it is known, and null for what is lost: nobody can agree to what they don't see. */
export function useNamedArguments(approval: () => AgentApprovalDTO) {
  const from = ref(0);
  const named = computedAsync(() => lookUp(approval(), from.value));
  return {
    named,
    showPart(direction: -1 | 1): void {
      from.value = Math.max(0, from.value + direction * PART_CHARS);
    },
  };
}

async function lookUp(approval: AgentApprovalDTO, from: number): Promise<NamedArguments | null> {
  const { toolName, runId, arguments: args } = approval;
  if (UPLOADS.includes(toolName)) return readUploadedText(approval, from);
  const { files = [] }: AgentFindings = recordOf(args.found);
  const [copied] = files;
  // Nothing else writes texts of any length. With what it replaces, one is shown whole.
  if (toolName === 'resource_copy' && copied?.after && !copied.before)
    return readPart(runId, copied.after, from);
  // The id of a change alone says nothing.
  if (toolName === 'file_rollback' && files.length === 0) return null;
  const texts = await Promise.all(files.map((file) => readTexts(runId, file)));
  return texts.every((file) => file !== null) ? { arguments: {}, files: texts } : null;
}

async function readUploadedText(approval: AgentApprovalDTO, from: number): Promise<NamedArguments | null> {
  const { runId, arguments: args } = approval;
  const id = textOf(args.artifactId);
  const snapshot = useAgentSession().state.snapshotsByRun.get(runId);
  const origin = snapshot?.artifacts.find((artifact) => artifact.id === id)?.toolCallId;
  const source = snapshot?.toolCalls.find(({ callId }) => callId === origin);
  const named = await readPart(runId, id, from);
  if (!named || !source) return named;
  const told = { toolName: source.toolName, ...source.arguments };
  return { ...named, arguments: { ...named.arguments, source: told } };
}

async function readPart(runId: string, id: string, from: number): Promise<NamedArguments | null> {
  let content = '';
  let total = 0;
  do {
    const left = PART_CHARS - content.length;
    const answer = await read(() => window.agent.artifact(runId, id, from + content.length, left));
    if (!answer.ok) return null;
    content += answer.data.content;
    total = answer.data.totalChars;
  } while (content.length < Math.min(PART_CHARS, total - from));
  return {
    arguments: { content },
    ...(total > PART_CHARS && { part: { from, to: from + content.length, total } }),
  };
}

async function readTexts(runId: string, { path, ...ids }: ShownFile): Promise<ShownFile | null> {
  const file: ShownFile = { path };
  for (const side of ['before', 'after'] as const) {
    const id = ids[side];
    if (id === undefined) continue;
    let text = '';
    for (let total = 1; text.length < total; ) {
      const answer = await read(() => window.agent.artifact(runId, id, text.length, PART_CHARS));
      if (!answer.ok) return null;
      text += answer.data.content;
      total = answer.data.totalChars;
    }
    file[side] = text;
  }
  return file;
}
