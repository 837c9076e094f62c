/** Texts that a run has kept for the person, or that are shown in parts since they are long. */
import type { ShownFile } from '../../../types/agent_findings';
import { read } from '../../stores/agent_session/calls';

/** The most characters of a text that are shown at once. More would take seconds to draw. */
export const PART_CHARS = 192_000;

/** Which characters of a long text are shown, and how many it has in all. */
export interface ShownPart {
  from: number;
  to: number;
  total: number;
}

export interface TextPart {
  content: string;
  /** Missing for a text that is shown whole. */
  part?: ShownPart;
}

const tellPart = (content: string, from: number, total: number): TextPart => ({
  content,
  ...(total > PART_CHARS && { part: { from, to: from + content.length, total } }),
});

export const partOf = (text: string, from: number): TextPart =>
  tellPart(text.slice(from, from + PART_CHARS), from, text.length);

/** Reads a part of a text that a run has kept. Null if the text is lost. */
export async function readPart(runId: string, id: string, from: number): Promise<TextPart | null> {
  let content = '';
  let total = 0;
  do {
    const left = PART_CHARS - content.length;
    const answer = await read(() => window.agent.artifact(runId, id, from + content.length, left));
    if (!answer.ok) return null;
    content += answer.data.content;
    total = answer.data.totalChars;
  } while (content.length < Math.min(PART_CHARS, total - from));
  return tellPart(content, from, total);
}

/** Reads the texts of a file that were kept for the person. Null if one of them is lost. */
export async function readTexts(runId: string, { path, ...ids }: ShownFile): Promise<ShownFile | null> {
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
