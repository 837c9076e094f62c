/** What stands in a conversation for the result of a tool: all of it, or as much as fits in. */
import { say } from '../../../common/say';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { fitJson, type TellGap, tellMissing } from '../policy/fitted_json';
import { safeAgentJson } from '../policy/redaction';

const PREVIEW_CHARS = 2400;
const MIN_PREVIEW_CHARS = 64;
const MAX_TAIL_CHARS = 600;

export interface AgentArtifactDescriptor {
  id: string;
  sizeBytes: number;
  /** Characters as JavaScript counts them, like all lengths and places in a text here. */
  contentChars: number;
  sha256: string;
  preview: string;
}

export interface StoredToolResult {
  observation: unknown;
  /** Where the whole of a long result is kept. */
  artifact?: AgentArtifactDescriptor;
  /** Whether a secret was taken out of a long result, even in the part that the model isn't shown. */
  isRedacted?: boolean;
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

/** Used for a run whose long results nobody keeps. */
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
      truncated: true,
      persisted: false,
    }));
    return { observation };
  }
}

/** Room for the description of the whole result. */
const DESCRIPTION_CHARS = 200;

/**
 * The result as the model gets it, without its secrets. If its JSON has more characters, `keep` gets all of
 * it and gives a description that tells the way to it.
 */
export function observe(
  result: AgentToolResult,
  maxInlineChars: number,
  keep: (json: string) => { id: string },
): unknown {
  const json = safeAgentJson(result, 0);
  const safe = JSON.parse(json);
  if (json.length <= maxInlineChars) return safe;
  const artifact = keep(json);
  const tellGap: TellGap = (count, unit, before) => {
    const offset = before ? json.indexOf(before) + before.length : 0;
    return `...[${tellMissing(count, unit)}${artifact.id && say('AGENT_READ_FROM', { offset })}]...`;
  };
  return { ...(fitJson(safe, maxInlineChars - DESCRIPTION_CHARS, tellGap) as object), artifact };
}

export function createPreview(content: string, maxChars = PREVIEW_CHARS): string {
  if (content.length <= maxChars) return content;
  const chars = Math.max(maxChars, MIN_PREVIEW_CHARS);
  const tail = Math.min(MAX_TAIL_CHARS, Math.floor(chars / 4));
  const between = content.slice(chars - tail, -tail);
  // Within JSON, the ends of lines are written as escapes.
  const lines = between.split(/\n|\\n/).length - 1;
  return `${content.slice(0, chars - tail)}\n...[${tellMissing(lines, 'lines')}${say('AGENT_READ_ALL')}]...\n${content.slice(-tail)}`;
}
