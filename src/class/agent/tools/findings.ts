/**
 * Findings are what a tool has seen before the person is asked. They stand on the card, and the approved call
 * compares with them.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AgentFindings, ShownFile } from '../../../types/agent_findings';
import { SHOWN_TEXT } from '../records/artifact_texts';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { sha256Of } from '../resources/file_content';
import { RESOURCE_TRANSFER_MAX_BYTES } from '../resources/file_input';
import type { AgentToolContext } from './tool';
import { readArtifactText } from './whole_artifact';

/** What was found ahead of the question; undefined for a call that nobody was asked about. */
export const findingsOf = ({ found }: Record<string, unknown>): AgentFindings | undefined =>
  isPlainRecord(found) ? found : undefined;

/** Stores the texts where only the person can read them, and gives their ids in place of the texts. */
export async function showFile(context: AgentToolContext, { path, ...texts }: ShownFile): Promise<ShownFile> {
  const shown: ShownFile = { path };
  for (const side of ['before', 'after'] as const) {
    const text = texts[side];
    if (text !== undefined) shown[side] = await keep(context, text);
  }
  return shown;
}

async function keep({ runId, toolCallId }: AgentToolContext, text: string): Promise<string> {
  const options = { type: SHOWN_TEXT, maxBytes: RESOURCE_TRANSFER_MAX_BYTES };
  return (await new DatabaseAgentArtifactStore().storeText(runId, toolCallId, text, options)).id;
}

/** The new text of a file exactly as the person has read it. */
export async function readApprovedText(
  { runId }: AgentToolContext,
  { files = [], sha256 }: AgentFindings,
): Promise<string> {
  const store = new DatabaseAgentArtifactStore();
  const read: typeof store.read = (...page) => store.readForPerson(...page);
  const { path = '', after = '' } = files[0] ?? {};
  const { text } = await readArtifactText(runId, after, RESOURCE_TRANSFER_MAX_BYTES, read);
  if ((await sha256Of(Buffer.from(text))) !== sha256) throw changedSince(path);
  return text;
}

export const changedSince = (what: string) => new Refusal(say('AGENT_FOUND_CHANGED', { what }));
