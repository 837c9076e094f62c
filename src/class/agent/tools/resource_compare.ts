/*
 * Compares two text files that may lie on different servers or FTP sites. Both references are
 * parsed and checked for the read capability before either file is read. Then the two texts are
 * fetched side by side and handed to the bounded diff, whose result is returned with the facts
 * about each side. A failed read passes through adviseToRead, which changes the advice in a
 * refusal about root and throws everything else on as it is.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { buildBoundedArtifactDiff } from './line_diff';
import {
  BETWEEN_FILES,
  FILE_PATH,
  FILE_REF,
  keepText,
  parseFileRef,
  requireCapability,
} from './resource_texts';
import { schemaOf } from './schema';
import type { AgentTool } from './tool';

export const resourceCompareTool: AgentTool = {
  ...BETWEEN_FILES,
  definition: {
    name: 'resource_compare',
    description: '逐行比较两个文本文件，可在不同的服务器或 FTP 上',
    parameters: schemaOf(
      { leftRef: FILE_REF, leftPath: FILE_PATH, rightRef: FILE_REF, rightPath: FILE_PATH },
      ['leftRef', 'leftPath', 'rightRef', 'rightPath'],
    ),
  },
  refs: ['leftRef', 'rightRef'],
  paths: { leftPath: 'read', rightPath: 'read' },
  risk: 'controlled',
  timeoutMs: 90_000,
  requiredCapabilities: ['file.read'],
  async execute(context, { leftRef, leftPath, rightRef, rightPath }) {
    const refs = [parseFileRef(leftRef, 'leftRef'), parseFileRef(rightRef, 'rightRef')] as const;
    for (const ref of refs) requireCapability(context, ref, 'file.read');
    // Each text is taken out of its answer, so the model gets the diff and the remaining facts but
    // not two whole files. If either read fails, there is no result for the other.
    const [{ text: old, ...left }, { text: current, ...right }] = await Promise.all([
      keepText(context, { ref: refs[0], path: leftPath, type: 'resource_compare_left' }),
      keepText(context, { ref: refs[1], path: rightPath, type: 'resource_compare_right' }),
    ]).catch(adviseToRead);
    return { ok: true, data: { left, right, ...(await buildBoundedArtifactDiff(old, current)) } };
  },
};

/**
 * This tool can't read as root. For files that only root may read, the error advises the model to read them
 * with other tools and compare them itself.
 */
function adviseToRead(error: unknown): never {
  const hint = say('AGENT_ROOT_HINT');
  if (!(error instanceof Refusal) || !error.message.includes(hint)) throw error;
  throw new Refusal(error.message.replace(hint, say('AGENT_READ_AS_ROOT')));
}
