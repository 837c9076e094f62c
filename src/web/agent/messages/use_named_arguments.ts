import { computedAsync } from '@vueuse/core';
import { ref } from 'vue';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import type { AgentFindings, ShownFile } from '../../../types/agent_findings';
import { useAgentSession } from '../../stores/agent_session/agent_session';
import { PART_CHARS, readPart, readTexts, type ShownPart, type TextPart } from './kept_texts';
import { recordOf, textOf } from './run_steps';
import { UPLOADS } from './written_text';

/** Texts that a call refers to only by an id, looked up and given as further arguments. */
interface NamedArguments {
  arguments: Record<string, unknown>;
  /** The files with their texts loaded. */
  files?: ShownFile[];
  part?: ShownPart;
}

/**
 * Looks up the texts that a call refers to. `named` is undefined while they are being read, and null when
 * they are lost: nobody can approve what they can't see.
 */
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
  // Only a copy writes texts of any length, so it is read in parts. If it replaces a text, both are read
  // whole to be compared.
  if (toolName === 'resource_copy' && copied?.after && !copied.before)
    return asArguments(await readPart(runId, copied.after, from));
  // Without the file, the id of the change that would be undone says nothing to the person.
  if (toolName === 'file_rollback' && files.length === 0) return null;
  const texts = await Promise.all(files.map((file) => readTexts(runId, file)));
  return texts.every((file) => file !== null) ? { arguments: {}, files: texts } : null;
}

const asArguments = (shown: TextPart | null): NamedArguments | null =>
  shown && { arguments: { content: shown.content }, ...(shown.part && { part: shown.part }) };

async function readUploadedText(approval: AgentApprovalDTO, from: number): Promise<NamedArguments | null> {
  const { runId, arguments: args } = approval;
  const id = textOf(args.artifactId);
  const snapshot = useAgentSession().state.snapshotsByRun.get(runId);
  const origin = snapshot?.artifacts.find((artifact) => artifact.id === id)?.toolCallId;
  const source = snapshot?.toolCalls.find(({ callId }) => callId === origin);
  const named = asArguments(await readPart(runId, id, from));
  if (!named || !source) return named;
  const told = { toolName: source.toolName, ...source.arguments };
  return { ...named, arguments: { ...named.arguments, source: told } };
}
