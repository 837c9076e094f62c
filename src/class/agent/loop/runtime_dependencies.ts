import type { AgentMessage } from '../../../types/agent_message';
import type { AgentModelRequest, AgentModelResponse } from '../../../types/agent_model';
import type { AgentPlan } from '../../../types/agent_plan';
import type { AgentEventStore } from '../records/event_store';
import type { AgentArtifactWriter } from '../records/tool_observation';
import type { AgentResourceRouter } from '../resources/operations';
import type { AgentToolDescription, AgentToolRegistry } from '../tools/registry';
import type { AgentKnowledgeRouter } from '../web/knowledge_router';
import type { AgentPolicy } from './calls/policy_engine';
import type { AgentContextManager } from './context_window';
import type { EarlierStep } from './earlier_steps';

/** Everything that a run works with. Optional parts have a default, or are left out. */
export interface AgentRuntimeDependencies {
  llm: AgentModelClient;
  tools: AgentToolCatalogue;
  policy: AgentPolicy;
  store: AgentEventStore;
  /** The only way to hosts and FTP servers. */
  executionRouter: AgentResourceRouter;
  limits?: Partial<AgentRuntimeLimits>;
  contextManager?: Pick<AgentContextManager, 'prepare'>;
  artifactWriter?: AgentArtifactWriter;
  /** Without a planner the run has no plan. */
  planner?: AgentPlanner;
  /** Without a reviewer nobody looks at the answer. */
  reviewer?: AgentReviewer;
  knowledgeRouter?: AgentKnowledgeRouter;
}

export interface AgentRuntimeLimits {
  /** The number of model calls over the whole life of the run. */
  maxIterations: number;
  /** The longest tool result that the model is shown whole. Longer ones are kept as artifacts. */
  maxToolOutputChars: number;
  /** How many calls that only read run side by side. */
  maxParallelTools: number;
}

export interface AgentModelClient {
  complete(request: AgentModelRequest, signal?: AbortSignal): Promise<AgentModelResponse>;
}

export type AgentToolCatalogue = Pick<AgentToolRegistry, 'get' | 'definitions' | 'descriptions'>;

interface AgentAdvisorRequest {
  /** The task, with a list of what the run may act on. */
  task: string;
  /** What was said before the task, oldest first. Long messages are shortened. */
  conversation?: readonly Pick<AgentMessage, 'role' | 'content'>[];
  model: string;
  /** In tokens; 0 sets no limit. */
  maxOutputTokens: number;
  reasoningEffort: string;
}

export interface AgentPlanRequest extends AgentAdvisorRequest {
  /** Roles that a step can be given to. */
  availableAgents: readonly string[];
  tools: readonly AgentToolDescription[];
}

export interface AgentPlanner {
  plan(request: AgentPlanRequest, signal?: AbortSignal): Promise<{ plan: AgentPlan; usageTokens: number }>;
}

export interface AgentReviewRequest extends AgentAdvisorRequest {
  plan?: AgentPlan;
  /** The answer that is to be reviewed. */
  draft: string;
  /** The calls and their results in order. Long ones are shortened. */
  evidence: readonly EarlierStep[];
}

export interface AgentReviewResult {
  approved: boolean;
  /** What is missing or wrong. */
  findings: string[];
  usageTokens: number;
}

export interface AgentReviewer {
  review(request: AgentReviewRequest, signal?: AbortSignal): Promise<AgentReviewResult>;
}

export type CompleteDependencies = AgentRuntimeDependencies &
  Required<Pick<AgentRuntimeDependencies, 'contextManager' | 'artifactWriter' | 'knowledgeRouter'>> & {
    limits: AgentRuntimeLimits;
  };
