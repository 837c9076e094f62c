/** What every tool of the agent is made of, and what it gets and gives. */
import type { AgentCapability, AgentPlatformCapability } from '../../../rules/agent_capabilities';
import type { AgentGrantScope, AgentToolRisk, LocalExecutionClass } from '../../../rules/agent_permissions';
import type { AgentFindings } from '../../../types/agent_findings';
import type { AgentModelTool } from '../../../types/agent_model';
import type {
  AgentResourceKind,
  AgentResourceRef,
  BoundAgentResourceSnapshot,
} from '../../../types/agent_resource';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import type { AgentResourceRouter, ResourceScope } from '../resources/operations';
import type { AgentKnowledgeRouter } from '../web/knowledge_router';
import type { LocalCall } from './local_execution';

/**
 * All that the model sees of a tool. The schema of its parameters only says what to write: each tool checks its
 * arguments itself.
 */
export type AgentToolDefinition = Required<AgentModelTool>;

/**
 * `look`: their names and figures are told. `read`: their text goes elsewhere. `search`: that of all files below. `write`:
 * they are made, or get another text, and the old one is kept. `folder`: an empty one is made. `replace`: another file may take their place, which
 * nobody has a copy of. `entry`: they get other rights, or are gone. `move`: they get another name.
 */
export type PathUse =
  'look' | 'read' | 'search' | 'write' | 'folder' | 'replace' | 'entry' | 'move' | 'no file';

export interface AgentTool {
  definition: AgentToolDefinition;
  /** What it does with the files and folders that its arguments name. One that names none says so, too. */
  paths: Readonly<Record<string, PathUse>>;
  /** Of a file that the arguments only stand for; undefined where there is none. */
  pathBehind?(args: Record<string, unknown>): string | undefined;
  /** What stands in its arguments goes to whoever they name, or to a service. */
  sendsOut?: boolean;
  /** Approvals hold for this version alone. */
  version: string;
  risk: AgentToolRisk;
  /** Where it is another for some arguments. */
  riskOf?(args: Record<string, unknown>): AgentToolRisk;
  /** Of one call, from its last checks on. */
  timeoutMs: number;
  /** Only calls that change nothing (risk "read") ever run side by side. */
  parallelSafe?: boolean;
  /** Absent for a tool that acts on no resource, such as a web search. */
  targetKinds?: readonly AgentResourceKind[];
  /** Arguments that name resources in place of `targetRef`. What is changed lies on the last one. */
  refs?: readonly string[];
  requiredCapabilities?: readonly AgentCapability[];
  requiredPlatformCapabilities?: readonly AgentPlatformCapability[];
  /** Whether one resource must have all that is required, or several may have it together. */
  capabilityMatch?: 'target' | 'across_bound_resources';
  /** How far an approval may reach. */
  approvalScopes?: readonly AgentGrantScope[];
  /** Only resources that one of these serves; absent for any. */
  executionAdapterIds?: readonly string[];
  /** Of tools that act on this machine, and only of them. */
  localExecutionClass?: LocalExecutionClass;
  /**
   * Looks at what a call would act on, right before the person is asked about it, and changes nothing. What it finds is
   * the argument `found` from then on, with which `execute` compares. Whatever it refuses is told to the model, and
   * nobody is asked. Absent where the arguments say all that there is to know.
   */
  look?(context: AgentLookContext, args: Record<string, unknown>): Promise<AgentFindings | undefined>;
  execute(context: AgentToolContext, args: Record<string, unknown>): Promise<AgentToolResult>;
}

export interface AgentToolContext {
  runId: string;
  /** The model's id of this call. */
  toolCallId: string;
  /** Of a call on a saved host. */
  terminalId?: string;
  /** Absent for a tool that acts on no resource. */
  targetRef?: AgentResourceRef;
  boundTargets: readonly AgentResourceRef[];
  boundResources: readonly BoundAgentResourceSnapshot[];
  /** As the tool has declared them: it can reach nothing else. */
  requiredCapabilities: readonly AgentCapability[];
  platformCapabilities: readonly AgentPlatformCapability[];
  /** See `ResourceScope`. */
  asRoot?: boolean;
  /** Nobody has said yes to this call, and the mode doesn't let everything through either. */
  isUnasked?: boolean;
  /** The model knows a secret by now, which could stand in whatever it writes. */
  isExposed?: boolean;
  /** The only way to hosts and FTP servers. */
  executionRouter: AgentResourceRouter;
  /** The way to the web, as far as the run may use it. */
  knowledgeRouter: AgentKnowledgeRouter;
  /**
   * Fires when the run is stopped, when the call has taken too long, and in any case once it is over: whatever was
   * opened for it is closed then.
   */
  signal: AbortSignal;
  /** The time limit of the call stands still between true and false. */
  waiting?: ResourceScope['waiting'];
  changing?: ResourceScope['changing'];
  /** The only way to this machine. */
  localCall?: LocalCall;
}

export interface AgentLookContext extends AgentToolContext {
  /** The files that its conversation has changed, or may have, without anybody being asked. */
  unaskedChanges: readonly UnaskedChange[];
  /** Once a secret was read, a path or a name could carry it to another machine: that one hears of it only after the yes. */
  mayTell(ref: AgentResourceRef): boolean;
}

export interface UnaskedChange {
  ref: AgentResourceRef;
  path: string;
  runId: string;
  /** Of an earlier task: the digests and paths that the person was shown since. */
  seen?: readonly string[];
  /** What was changed so may be closed to the login itself. */
  asRoot?: boolean;
}
