import { computedAsync } from '@vueuse/core';
import { ref } from 'vue';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import { useAgentSession } from '../../stores/agent_session/agent_session';
import { read } from '../../stores/agent_session/calls';
import { textOf } from './run_steps';

/** The service never gives more. */
const LATEST = 200;
/** Of a text at once. More would take seconds to draw. */
const PART_CHARS = 192_000;

/** What a call names only by an id, as further arguments of it. */
interface NamedArguments {
  arguments: Record<string, unknown>;
  /** Of a text that is too long to be shown at once: where in it the part lies that is. */
  part?: { from: number; to: number; total: number };
}

/** Each gives null for what isn't there any more. */
const LOOK_UP: Record<string, (approval: AgentApprovalDTO, from: number) => Promise<NamedArguments | null>> =
  {
    file_rollback: findRestoredPath,
    file_upload_artifact: readUploadedText,
    ftp_upload_artifact: readUploadedText,
  };

const NOTHING: NamedArguments = { arguments: {} };

/** `named` is undefined until it is known, and null for what is lost: nobody can agree to what they don't see. */
export function useNamedArguments(approval: () => AgentApprovalDTO) {
  const lookUp = LOOK_UP[approval().toolName];
  const from = ref(0);
  const named = computedAsync(
    () => (lookUp ? lookUp(approval(), from.value) : NOTHING),
    lookUp ? undefined : NOTHING,
  );
  return {
    named,
    showPart(direction: -1 | 1): void {
      from.value = Math.max(0, from.value + direction * PART_CHARS);
    },
  };
}

async function findRestoredPath({ terminalId, arguments: args }: AgentApprovalDTO) {
  const answer = await read(() => window.agent.fileChanges({ terminalId, limit: LATEST }));
  const change = answer.ok ? answer.data.items.find(({ id }) => id === args.changeId) : undefined;
  return change ? { arguments: { path: change.path } } : null;
}

async function readUploadedText({ runId, arguments: args }: AgentApprovalDTO, from: number) {
  const id = textOf(args.artifactId);
  const snapshot = useAgentSession().state.snapshotsByRun.get(runId);
  const origin = snapshot?.artifacts.find((artifact) => artifact.id === id)?.toolCallId;
  const source = snapshot?.toolCalls.find(({ callId }) => callId === origin);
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
    arguments: {
      content,
      ...(source && { source: { toolName: source.toolName, ...source.arguments } }),
    },
    ...(total > PART_CHARS && { part: { from, to: from + content.length, total } }),
  };
}
