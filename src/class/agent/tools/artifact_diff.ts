/*
 * Compares two stored texts of one run and returns their differences line by line. Both IDs are
 * checked before anything is read, then both texts are loaded side by side, each up to a fixed
 * length, and handed to the line diff. The result is marked as truncated if either the reading or
 * the comparing stopped early.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { trimmedText } from '../../trimmed_text';
import { buildBoundedArtifactDiff } from './line_diff';
import { schemaOf } from './schema';
import type { AgentTool } from './tool';
import { readArtifactText } from './whole_artifact';

/**
 * Applies to each text by itself, so a comparison takes in up to 128,000 characters.
 */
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
    // The run's ID goes into both reads, which is what keeps a run from comparing the texts of
    // another.
    const [left, right] = await Promise.all([
      readArtifactText(runId, leftArtifactId, MAX_ARTIFACT_CHARS),
      readArtifactText(runId, rightArtifactId, MAX_ARTIFACT_CHARS),
    ]);
    const { diff, truncated } = await buildBoundedArtifactDiff(left.text, right.text);
    // A diff can be complete for what was read and still miss the end of a text, so a cut on
    // either side counts too.
    const isCut = truncated || !left.isWhole || !right.isWhole;
    return { ok: true, data: { leftArtifactId, rightArtifactId, diff, truncated: isCut } };
  },
};

/**
 * Refuses a value of which nothing is left after trimming, such as a single space.
 */
function idOf(value: unknown): string {
  const id = trimmedText(value);
  if (!id) throw new Refusal(say('AGENT_OUTPUT_ID_MISSING'));
  return id;
}
