/** What stands in a conversation for the result of a tool: all of it, or its two ends when it is too long. */
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { safeAgentJson } from '../policy/redaction';

const PREVIEW_CHARS = 2400;
const MIN_PREVIEW_CHARS = 64;
const MAX_TAIL_CHARS = 600;

export interface AgentArtifactDescriptor {
  id: string;
  sizeBytes: number;
  /** As JavaScript counts them, like all lengths and places in a text here. */
  contentChars: number;
  sha256: string;
  preview: string;
}

export interface StoredToolResult {
  observation: unknown;
  /** Where the whole of a long result is kept. */
  artifact?: AgentArtifactDescriptor;
}

/** Where a run leaves the results that are too long for its model. */
export interface AgentArtifactWriter {
  storeToolResult(
    runId: string,
    toolCallId: string,
    result: AgentToolResult,
    maxInlineChars: number,
  ): Promise<StoredToolResult>;
}

/** For a run whose long results nobody keeps. */
export class InlineAgentArtifactWriter implements AgentArtifactWriter {
  async storeToolResult(
    _runId: string,
    _toolCallId: string,
    result: AgentToolResult,
    maxInlineChars: number,
  ): Promise<StoredToolResult> {
    const observation = observe(result, maxInlineChars, (json) => ({
      id: '',
      contentChars: json.length,
      preview: createPreview(json, Math.min(maxInlineChars, PREVIEW_CHARS)),
      truncated: true,
      persisted: false,
    }));
    return { observation };
  }
}

/** Without its secrets. `keep` gives what tells of a result whose JSON has more characters. */
export function observe(
  result: AgentToolResult,
  maxInlineChars: number,
  keep: (json: string) => object,
): unknown {
  const json = safeAgentJson(result, 0);
  const safe = JSON.parse(json);
  if (json.length <= maxInlineChars) return safe;
  const { ok, error = '', server } = safe;
  return { ok: ok !== false, error, ...(server && { server }), artifact: keep(json) };
}

export function createPreview(content: string, maxChars = PREVIEW_CHARS): string {
  if (content.length <= maxChars) return content;
  const chars = Math.max(maxChars, MIN_PREVIEW_CHARS);
  const tail = Math.min(MAX_TAIL_CHARS, Math.floor(chars / 4));
  const between = content.slice(chars - tail, -tail);
  // The lines of a text are written as escapes within JSON.
  const lines = between.split(/\n|\\n/).length - 1;
  return `${content.slice(0, chars - tail)}\n...[省略 ${lines} 行，可用 artifact_read 读取]...\n${content.slice(-tail)}`;
}
