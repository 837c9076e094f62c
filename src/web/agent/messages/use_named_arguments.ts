import { computedAsync } from '@vueuse/core';
import type { AgentApprovalDTO } from '../../../types/agent_contract';
import { useAgentSession } from '../../stores/agent_session/agent_session';
import { read } from '../../stores/agent_session/calls';
import { textOf } from './run_steps';

/** The service never gives more. */
const LATEST = 200;
/** More would take seconds to draw. Of a longer text the beginning is shown, with the length of all of it. */
const SHOWN_CHARS = 200_000;

type Arguments = Record<string, unknown>;

const LOOK_UP: Record<string, (approval: AgentApprovalDTO) => Promise<Arguments | undefined>> = {
  file_rollback: findRestoredPath,
  file_upload_artifact: readUploadedText,
  ftp_upload_artifact: readUploadedText,
};

/**
 * What a call names only by an id, as further arguments of it. Undefined until it is known: nobody can agree to
 * what they don't see.
 */
export function useNamedArguments(approval: () => AgentApprovalDTO) {
  const lookUp = LOOK_UP[approval().toolName];
  return computedAsync(async () => (lookUp ? lookUp(approval()) : {}), lookUp ? undefined : {});
}

async function findRestoredPath({ terminalId, arguments: args }: AgentApprovalDTO) {
  const answer = await read(() => window.agent.fileChanges({ terminalId, limit: LATEST }));
  const change = answer.ok ? answer.data.items.find(({ id }) => id === args.changeId) : undefined;
  return change && { path: change.path };
}

async function readUploadedText({ runId, arguments: args }: AgentApprovalDTO) {
  const id = textOf(args.artifactId);
  const snapshot = useAgentSession().state.snapshotsByRun.get(runId);
  const origin = snapshot?.artifacts.find((artifact) => artifact.id === id)?.toolCallId;
  const source = snapshot?.toolCalls.find(({ callId }) => callId === origin);
  let content = '';
  let totalChars: number;
  do {
    const answer = await read(() => window.agent.artifact(runId, id, content.length));
    if (!answer.ok) return undefined;
    content += answer.data.content;
    totalChars = answer.data.totalChars;
    if (answer.data.done) break;
  } while (content.length < SHOWN_CHARS);
  return {
    content,
    ...(content.length < totalChars && { shownChars: content.length, totalChars }),
    ...(source && { source: { toolName: source.toolName, ...source.arguments } }),
  };
}
