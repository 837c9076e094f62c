/**
 * The model sees only both ends of a long result or text. With these tools it reads and searches the rest.
 */

import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { trimmedText } from '../../trimmed_text';
import { firstLineOf, HEADING_LENGTH, LENGTH_AHEAD, redactPage } from '../policy/redaction';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { schemaOf } from './schema';
import type { AgentTool } from './tool';

/**
 * A page of this length fits into a result even when its characters are escaped. A longer one would be stored
 * as an artifact itself.
 */
const MAX_PAGE_CHARS = 12_000;

/**
 * Shared by both tools. They name no target kinds, as they read from the agent's own store, and
 * may run beside others because they change nothing.
 */
const untargeted = {
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 5000,
} as const;

export const artifactReadTool: AgentTool = {
  ...untargeted,
  definition: {
    name: 'artifact_read',
    description: '分页读取本次对话（包括之前的任务）产生的长工具输出。',
    parameters: schemaOf(
      {
        artifactId: { type: 'string', description: 'Artifact ID' },
        offset: { type: 'integer', minimum: 0, description: '字符偏移量，默认 0' },
        limit: { type: 'integer', minimum: 1, maximum: MAX_PAGE_CHARS, description: '本次最多读取字符数' },
      },
      ['artifactId'],
    ),
  },
  // Reads the page first, then some of the text ahead of it, which serves only to mask secrets. A
  // page can begin in the middle of a secret, or after the words that mark it as one, and couldn't
  // be masked rightly by itself.
  async execute({ runId }, { artifactId, offset, limit }) {
    const id = trimmedText(artifactId);
    if (!id) throw new Refusal(say('AGENT_OUTPUT_ID_MISSING'));
    // A missing limit, 0 or something that isn't a number gives a full page, and a larger limit is
    // lowered to one.
    const chars = Math.min(Number(limit) || MAX_PAGE_CHARS, MAX_PAGE_CHARS);
    const store = new DatabaseAgentArtifactStore();
    const page = await store.read(runId, id, Number(offset) || 0, chars);
    // Counts from the offset that the store returned, not from the one asked for. Near the start
    // of the text there is less to read ahead, down to nothing at offset 0.
    const near = Math.max(0, page.offset - LENGTH_AHEAD);
    // An empty range is answered without asking the store, as on the first page, where nothing
    // lies ahead.
    const part = async (from: number, end: number) =>
      end > from ? (await store.read(runId, id, from, end - from)).content : '';
    // The first line of the text is read as well, but only as far as `near`, so that it doesn't
    // overlap the stretch read next.
    const heading = firstLineOf(await part(0, Math.min(near, HEADING_LENGTH)));
    const ahead = heading + (await part(near, page.offset));
    // Only the content is replaced. The offsets and the total still count the characters of the
    // stored text, so masking doesn't shift the next page.
    return { ok: true, data: { ...page, content: redactPage(ahead, page.content) } };
  },
};

export const artifactSearchTool: AgentTool = {
  ...untargeted,
  definition: {
    name: 'artifact_search',
    description: '在本次对话产生的长工具输出中搜索文本，并返回有限上下文片段。',
    parameters: schemaOf(
      {
        query: { type: 'string', minLength: 1, maxLength: 256, description: '要搜索的文本' },
        artifactId: {
          type: 'string',
          description: '可选的 Artifact ID；不提供时搜索本次对话的全部 Artifact',
        },
        limit: { type: 'integer', minimum: 1, maximum: 50, description: '最多返回命中数' },
      },
      ['query'],
    ),
  },
  // A blank artifact ID counts as none, which widens the search to all that the run may see. A
  // missing limit is passed on as 0 and left to the store.
  async execute({ runId }, { query, artifactId, limit }) {
    const text = typeof query === 'string' ? query : '';
    const id = trimmedText(artifactId) || undefined;
    const data = await new DatabaseAgentArtifactStore().search(runId, text, id, Number(limit) || 0);
    return { ok: true, data };
  },
};
