import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { trimmedText } from '../../trimmed_text';
import { schemaOf } from './schema';
import type { AgentTool } from './tool';
import { readArtifactText } from './whole_artifact';

const MAX_DIFF_LINES = 400;
const MAX_DIFF_CHARS = 24_000;
const MAX_ARTIFACT_CHARS = 64_000;

export const artifactDiffTool: AgentTool = {
  definition: {
    name: 'artifact_diff',
    description: '比较当前 Agent Run 拥有的两个文本 Artifact，返回有界的逐行差异。',
    parameters: schemaOf(
      {
        leftArtifactId: { type: 'string', minLength: 1, description: '基准 Artifact ID' },
        rightArtifactId: { type: 'string', minLength: 1, description: '对比 Artifact ID' },
      },
      ['leftArtifactId', 'rightArtifactId'],
    ),
  },
  paths: {},
  version: '1.0.0',
  risk: 'read',
  parallelSafe: true,
  timeoutMs: 5000,
  async execute({ runId }, args) {
    const [leftArtifactId, rightArtifactId] = [idOf(args.leftArtifactId), idOf(args.rightArtifactId)];
    const [left, right] = await Promise.all([
      readArtifactText(runId, leftArtifactId, MAX_ARTIFACT_CHARS),
      readArtifactText(runId, rightArtifactId, MAX_ARTIFACT_CHARS),
    ]);
    const { diff, truncated } = buildBoundedArtifactDiff(left.text, right.text);
    const isCut = truncated || !left.isWhole || !right.isWhole;
    return { ok: true, data: { leftArtifactId, rightArtifactId, diff, truncated: isCut } };
  },
};

function idOf(value: unknown): string {
  const id = trimmedText(value);
  if (!id) throw new Refusal(say('AGENT_OUTPUT_ID_MISSING'));
  return id;
}

/** Compares the first lines of two texts. Of a changed line, the new one comes first. */
export function buildBoundedArtifactDiff(left: string, right: string): { diff: string; truncated: boolean } {
  const [old, current] = [firstLines(left), firstLines(right)];
  const [oldLines, newLines] = [old.lines, current.lines];
  const common = commonLengths(oldLines, newLines);
  const lines: string[] = [];
  let [i, j] = [0, 0];
  while (i < oldLines.length || j < newLines.length) {
    const [oldLine, newLine] = [oldLines[i], newLines[j]];
    if (oldLine !== undefined && oldLine === newLine) {
      lines.push(`  ${oldLine}`);
      i += 1;
      j += 1;
    } else if (newLine !== undefined && (oldLine === undefined || common(i, j + 1) >= common(i + 1, j))) {
      lines.push(`+ ${newLine}`);
      j += 1;
    } else {
      lines.push(`- ${oldLine}`);
      i += 1;
    }
  }
  const diff = lines.join('\n');
  const truncated = old.hasMore || current.hasMore || diff.length > MAX_DIFF_CHARS;
  return { diff: diff.slice(0, MAX_DIFF_CHARS), truncated };
}

function firstLines(text: string): { lines: string[]; hasMore: boolean } {
  const lines = text.split('\n', MAX_DIFF_LINES + 1);
  return { lines: lines.slice(0, MAX_DIFF_LINES), hasMore: lines.length > MAX_DIFF_LINES };
}

/** How many lines both have in common, in the same order, from line i of the one and line j of the other on. */
function commonLengths(oldLines: string[], newLines: string[]): (i: number, j: number) => number {
  const width = newLines.length + 1;
  const lengths = new Uint16Array((oldLines.length + 1) * width);
  const at = (i: number, j: number) => lengths[i * width + j] ?? 0;
  for (let i = oldLines.length - 1; i >= 0; i -= 1)
    for (let j = newLines.length - 1; j >= 0; j -= 1)
      lengths[i * width + j] =
        oldLines[i] === newLines[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1));
  return at;
}
