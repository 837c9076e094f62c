import { buildBoundedArtifactDiff } from './artifact_diff';
import {
  BETWEEN_FILES,
  FILE_PATH,
  FILE_REF,
  keepText,
  parseFileRef,
  requireCapability,
  requireTargetAmong,
} from './resource_texts';
import { schemaOf } from './schema';
import type { AgentTool } from './tool';

export const resourceCompareTool: AgentTool = {
  ...BETWEEN_FILES,
  definition: {
    name: 'resource_compare',
    description: '比较两个当前 Run 已绑定文件资源的有界 UTF-8 文本内容',
    parameters: schemaOf(
      { leftRef: FILE_REF, leftPath: FILE_PATH, rightRef: FILE_REF, rightPath: FILE_PATH },
      ['leftRef', 'leftPath', 'rightRef', 'rightPath'],
    ),
  },
  paths: { leftPath: 'read', rightPath: 'read' },
  risk: 'controlled',
  timeoutMs: 90_000,
  requiredCapabilities: ['file.read'],
  async execute(context, { leftRef, leftPath, rightRef, rightPath }) {
    const refs = [parseFileRef(leftRef, 'leftRef'), parseFileRef(rightRef, 'rightRef')] as const;
    for (const ref of refs) requireCapability(context, ref, 'file.read');
    const refusal = 'resource_compare targetRef must identify one of the compared resources';
    requireTargetAmong(context, [...refs], refusal);
    const [{ text: old, ...left }, { text: current, ...right }] = await Promise.all([
      keepText(context, { ref: refs[0], path: leftPath, type: 'resource_compare_left' }),
      keepText(context, { ref: refs[1], path: rightPath, type: 'resource_compare_right' }),
    ]);
    return { ok: true, data: { left, right, ...buildBoundedArtifactDiff(old, current) } };
  },
};
