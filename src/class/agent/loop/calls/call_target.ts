/*
 * Settles which bound resource a tool call acts on, and refuses the call if that resource can't
 * serve the tool. The target is chosen first, then matched by key against the run's bound targets,
 * and its snapshot is checked last for retirement, capabilities and an executor.
 */
import { Refusal } from '../../../../common/errors';
import { hasAgentCapabilities } from '../../../../rules/agent_capabilities';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../../types/agent_resource';
import { LocalAgentPermissionError } from '../../policy/local_errors';
import {
  agentResourceRefKey,
  isRetiredConnection,
  isRetiredResource,
  parseAgentResourceRef,
} from '../../policy/resource_refs';
import { hasExecutorFor } from '../../tools/registry';
import type { AgentTool } from '../../tools/tool';

/** What a call acts on. The model must name it wherever there is a choice. */
export function chooseTarget(
  tool: AgentTool,
  named: unknown,
  boundTargets: readonly AgentResourceRef[],
  boundResources: readonly BoundAgentResourceSnapshot[],
): AgentResourceRef {
  if (named === undefined && boundTargets.length > 1)
    throw new Refusal('TARGET_REQUIRED：多资源 Agent 运行的工具调用必须提供 targetRef');
  // With one bound target an unnamed call gets that one; with none, the index gives undefined and
  // the next check refuses.
  const target = named === undefined ? boundTargets[0] : parseAgentResourceRef(named, 'targetRef');
  if (!target) throw new Refusal('当前 Agent 运行未绑定可用于此工具的目标资源');
  const key = agentResourceRefKey(target);
  if (!boundTargets.some((bound) => agentResourceRefKey(bound) === key))
    throw new Refusal(`targetRef 不属于当前 Agent 运行：${key}`);
  if (!tool.targetKinds?.includes(target.kind))
    throw new Refusal(`工具 ${tool.definition.name} 不支持目标类型：${target.kind}`);
  assertCapable(
    tool,
    target,
    boundResources.find(({ ref }) => agentResourceRefKey(ref) === key),
  );
  return target;
}

function assertCapable(
  tool: AgentTool,
  target: AgentResourceRef,
  resource: BoundAgentResourceSnapshot | undefined,
): void {
  const { name } = tool.definition;
  const isLocal = target.kind === 'local';
  const isRetired =
    !isLocal && (isRetiredConnection(target.connectionId) || (resource && isRetiredResource(resource)));
  // Without a snapshot nothing counts as capable. A tool matched across bound resources needs the
  // snapshot too, but this one resource need not have all its capabilities.
  const isCapable =
    resource !== undefined &&
    (tool.capabilityMatch === 'across_bound_resources' ||
      hasAgentCapabilities(resource, tool.requiredCapabilities));
  // Retirement comes before the plain refusals, so a retired connection raises the coded error
  // even if its capabilities would do.
  if (isRetired || (isLocal && !isCapable))
    throw new LocalAgentPermissionError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  if (!isCapable) throw new Refusal(`目标资源缺少工具 ${name} 所需能力`);
  if (!hasExecutorFor(tool, resource)) throw new Refusal(`目标资源不支持工具 ${name} 的执行方式`);
}
