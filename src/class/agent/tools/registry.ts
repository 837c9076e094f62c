import { say } from '../../../common/say';
import {
  type AgentCapability,
  type AgentPlatformCapability,
  hasAgentCapabilities,
} from '../../../rules/agent_capabilities';
import type { AgentGrantScope, AgentToolRisk, LocalExecutionClass } from '../../../rules/agent_permissions';
import type {
  AgentResourceKind,
  AgentResourceRef,
  BoundAgentResourceSnapshot,
} from '../../../types/agent_resource';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { allowedLocalAgentGrantScopes, baselineLocalAgentPolicy } from '../policy/local_permissions';
import { isRetiredResource } from '../policy/resource_refs';
import { normalizeAgentPermissionMode } from '../policy/tool_permissions';
import type { AgentTool, AgentToolContext, AgentToolDefinition } from './tool';

/** What the planner and the page are told of a tool. */
export interface AgentToolDescription extends AgentToolDefinition {
  version: string;
  risk: AgentToolRisk;
  timeoutMs: number;
  parallelSafe: boolean;
  targetKinds?: readonly AgentResourceKind[];
  requiredCapabilities: readonly AgentCapability[];
  requiredPlatformCapabilities: readonly AgentPlatformCapability[];
  capabilityMatch: 'target' | 'across_bound_resources';
  /** Absent where the tool sets no limit. */
  allowedGrantScopes?: readonly AgentGrantScope[];
  localExecutionClass?: LocalExecutionClass;
}

/**
 * The resources and permissions of a run. Without targets all tools are listed; with an empty list only those
 * that need none.
 */
type RunFacts = [
  boundTargets?: readonly AgentResourceRef[],
  boundResources?: readonly BoundAgentResourceSnapshot[],
  platformCapabilities?: readonly AgentPlatformCapability[],
  permissionMode?: unknown,
];

/** Holds all tools, in the order in which the model and the person see them. */
export class AgentToolRegistry {
  private readonly tools = new Map<string, AgentTool>();

  register(tool: AgentTool): this {
    const { name } = tool.definition;
    if (!name || this.tools.has(name)) throw new Error(`Agent 工具重复或名称为空：${name}`);
    const { properties } = tool.definition.parameters as ObjectSchema;
    const undeclared = Object.keys(properties ?? {}).find((one) => /path$/i.test(one) && !tool.paths[one]);
    if (undeclared) throw new Error(`Agent 工具 ${name} 没有说明如何使用 ${undeclared}`);
    this.tools.set(name, tool);
    return this;
  }

  get(name: string): AgentTool | undefined {
    return this.tools.get(name);
  }

  /** The tools that a run can use, as its model gets them. */
  definitions(...run: RunFacts): AgentToolDefinition[] {
    return this.usable(run).map((tool) => withTarget(tool, run));
  }

  descriptions(...run: RunFacts): AgentToolDescription[] {
    return this.usable(run).map((tool) => describe(tool, withTarget(tool, run)));
  }

  async execute(
    name: string,
    context: AgentToolContext,
    input: Record<string, unknown>,
  ): Promise<AgentToolResult> {
    return (
      this.get(name)?.execute(context, input) ?? { ok: false, error: say('AGENT_TOOL_MISSING', { name }) }
    );
  }

  private usable([boundTargets, resources = [], platformCapabilities = [], mode]: RunFacts): AgentTool[] {
    const permissionMode = normalizeAgentPermissionMode(mode);
    return [...this.tools.values()].filter((tool) => {
      const isPermitted = tool.localExecutionClass
        ? baselineLocalAgentPolicy(tool.localExecutionClass, permissionMode) !== 'deny'
        : permissionMode !== 'read_only' || tool.risk === 'read';
      if (!isPermitted || !boundTargets) return isPermitted;
      const { requiredPlatformCapabilities = [], targetKinds = [] } = tool;
      if (!requiredPlatformCapabilities.every((needed) => platformCapabilities.includes(needed)))
        return false;
      return targetKinds.length === 0 ? !tool.localExecutionClass : canActOnOne(tool, resources);
    });
  }
}

/** Whether one of the resource's executors is among those that the tool works with. */
export function hasExecutorFor(
  { executionAdapterIds }: AgentTool,
  { executorIds }: BoundAgentResourceSnapshot,
): boolean {
  return !executionAdapterIds || executionAdapterIds.some((id) => executorIds.includes(id));
}

function canActOnOne(tool: AgentTool, resources: readonly BoundAgentResourceSnapshot[]): boolean {
  const { requiredCapabilities = [], capabilityMatch } = tool;
  const compatible = resources.filter(
    (resource) =>
      tool.targetKinds?.includes(resource.ref.kind) &&
      isOnItsSide(tool, resource) &&
      hasExecutorFor(tool, resource),
  );
  return capabilityMatch === 'across_bound_resources'
    ? requiredCapabilities.every((needed) => compatible.some((one) => hasAgentCapabilities(one, [needed])))
    : compatible.some((resource) => hasAgentCapabilities(resource, requiredCapabilities));
}

/** A tool for this machine acts on nothing else, and no other tool acts on this machine. */
function isOnItsSide(tool: AgentTool, resource: BoundAgentResourceSnapshot): boolean {
  if (resource.ref.kind !== 'local') return !tool.localExecutionClass && !isRetiredResource(resource);
  const { providerId, availability, unavailableCode } = resource;
  const isReady = availability === 'ready' && unavailableCode === null;
  return tool.localExecutionClass !== undefined && providerId === 'local-environment' && isReady;
}

function describe(tool: AgentTool, definition: AgentToolDefinition): AgentToolDescription {
  const { targetKinds, localExecutionClass, approvalScopes } = tool;
  const allowedGrantScopes = localExecutionClass
    ? allowedLocalAgentGrantScopes(localExecutionClass, approvalScopes)
    : approvalScopes;
  return {
    ...definition,
    version: tool.version,
    risk: tool.risk,
    timeoutMs: tool.timeoutMs,
    parallelSafe: tool.parallelSafe === true,
    ...(targetKinds && { targetKinds }),
    requiredCapabilities: tool.requiredCapabilities ?? [],
    requiredPlatformCapabilities: tool.requiredPlatformCapabilities ?? [],
    capabilityMatch: tool.capabilityMatch ?? 'target',
    ...(allowedGrantScopes && { allowedGrantScopes }),
    ...(localExecutionClass && { localExecutionClass }),
  };
}

/** The resources of a run that a tool can act on. */
export const targetsOf = ({ targetKinds = [] }: AgentTool, boundTargets: readonly AgentResourceRef[]) =>
  boundTargets.filter(({ kind }) => targetKinds.includes(kind));

/**
 * Adds the parameter by which the model names the target of a call. That takes up much of each request, so it
 * is left out for a tool with only one target; a model that names it all the same is understood.
 */
function withTarget(tool: AgentTool, [boundTargets]: RunFacts): AgentToolDefinition {
  const { definition, targetKinds = [], refs } = tool;
  const hasOne = boundTargets && targetsOf(tool, boundTargets).length === 1;
  if (refs) return boundTargets?.length === 1 ? without(refs, definition) : definition;
  if (targetKinds.length === 0 || hasOne) return definition;
  const remoteKinds = targetKinds.filter((kind) => kind !== 'local');
  const forms = [
    ...(remoteKinds.length > 0 ? [remoteTargetSchema(remoteKinds)] : []),
    ...(remoteKinds.length < targetKinds.length ? [LOCAL_TARGET_SCHEMA] : []),
  ];
  const { properties = {}, required = [], ...schema } = definition.parameters as ObjectSchema;
  const names = boundTargets ? [...new Set([...required, 'targetRef'])] : required;
  return {
    ...definition,
    parameters: {
      type: 'object',
      ...schema,
      properties: { ...properties, targetRef: forms.length > 1 ? { oneOf: forms } : forms[0] },
      ...(names.length > 0 && { required: names }),
    },
  };
}

function without(names: readonly string[], definition: AgentToolDefinition): AgentToolDefinition {
  const { properties = {}, required = [], ...schema } = definition.parameters as ObjectSchema;
  const isLeft = (name: string) => !names.includes(name);
  const left = Object.entries(properties).filter(([name]) => isLeft(name));
  const parameters = {
    ...schema,
    properties: Object.fromEntries(left),
    required: required.filter(isLeft),
  };
  return { ...definition, parameters };
}

interface ObjectSchema {
  properties?: Record<string, unknown>;
  required?: string[];
}

/** This schema is short, since each tool repeats it. The list of targets tells the model what to write. */
const remoteTargetSchema = (kinds: AgentResourceKind[]) => ({
  type: 'object',
  properties: { kind: { type: 'string', enum: kinds }, connectionId: { type: 'string' } },
});

const LOCAL_TARGET_SCHEMA = {
  type: 'object',
  properties: {
    kind: { type: 'string', enum: ['local'] },
    deviceId: { type: 'string' },
    environmentId: { type: 'string' },
  },
};
