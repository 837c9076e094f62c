/*
 * Puts the text of a stored artifact together page by page, each read starting where the text so
 * far ends.
 */
import { AGENT_LIMITS } from '../../../rules/agent_contract';
import { DatabaseAgentArtifactStore } from '../records/artifacts';

/** The text of an artifact, as far as `maxChars` lets it be read. */
export async function readArtifactText(
  runId: string,
  id: string,
  maxChars: number,
  readPage: DatabaseAgentArtifactStore['read'] = (...page) => new DatabaseAgentArtifactStore().read(...page),
): Promise<{ text: string; isWhole: boolean; type: string }> {
  let text = '';
  let isWhole = false;
  let type = '';
  while (!isWhole && text.length < maxChars) {
    // With 100 characters left of `maxChars`, no more than 100 are asked for.
    const limit = Math.min(AGENT_LIMITS.artifactPageChars, maxChars - text.length);
    const page = await readPage(runId, id, text.length, limit);
    text += page.content;
    isWhole = page.done;
    type = page.type;
  }
  return { text, isWhole, type };
}
