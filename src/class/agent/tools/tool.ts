/** What every tool of the agent is made of, what it is given for a call, and what it gives back. */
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
 * What a call does with the files and folders that an argument names. `look`: it tells their names and
 * figures. `read`: it passes their text on. `search`: it passes on the text of all files below. `write`: it
 * makes them or changes their text, and the old text is kept. `folder`: it makes an empty folder. `replace`:
 * it may put another file in their place, of which no copy is kept. `entry`: it changes their rights or
 * deletes them. `move`: it gives them another name.
 */
export type PathUse =
  'look' | 'read' | 'search' | 'write' | 'folder' | 'replace' | 'entry' | 'move' | 'no file';

export interface AgentTool {
  definition: AgentToolDefinition;
  /**
   * The use of each argument that names a file or folder. Tools without such arguments have an empty record.
   */
  paths: Readonly<Record<string, PathUse>>;
  /** Finds the path of a file that the arguments only refer to; undefined if there is none. */
  pathBehind?(args: Record<string, unknown>): string | undefined;
  /** Whether the arguments themselves go to a service. */
  sendsOut?: boolean;
  /** Approvals hold only for this version of the tool. */
  version: string;
  risk: AgentToolRisk;
  /** The risk of a single call, where it depends on the arguments. */
  riskOf?(args: Record<string, unknown>): AgentToolRisk;
  /** The time limit of one call, which begins after its last checks. */
  timeoutMs: number;
  /** Only calls that change nothing (risk "read") ever run side by side. */
  parallelSafe?: boolean;
  /** Absent for a tool that acts on no resource, such as a web search. */
  targetKinds?: readonly AgentResourceKind[];
  /**
   * The arguments that name resources in place of `targetRef`. The last one names the resource that is
   * changed.
   */
  refs?: readonly string[];
  requiredCapabilities?: readonly AgentCapability[];
  requiredPlatformCapabilities?: readonly AgentPlatformCapability[];
  /** Whether one resource must have all required capabilities, or several may have them together. */
  capabilityMatch?: 'target' | 'across_bound_resources';
  /** How far an approval may reach. */
  approvalScopes?: readonly AgentGrantScope[];
  /** The tool works only on resources with one of these executors; absent if any will do. */
  executionAdapterIds?: readonly string[];
  /** Only tools that act on this machine have this. */
  localExecutionClass?: LocalExecutionClass;
  /**
   * Looks at what a call would act on, right before the person is asked about it, and changes nothing. Its
   * findings are the argument `found` from then on, with which `execute` compares. If it refuses the call,
   * the model is told why, and nobody is asked. Absent if the arguments say all that there is to know.
   */
  look?(context: AgentLookContext, args: Record<string, unknown>): Promise<AgentFindings | undefined>;
  execute(context: AgentToolContext, args: Record<string, unknown>): Promise<AgentToolResult>;
}

export interface AgentToolContext {
  runId: string;
  /** The model's id of this call. */
  toolCallId: string;
  /** The id of the saved host, for a call that acts on one. */
  terminalId?: string;
  /** Absent for a tool that acts on no resource. */
  targetRef?: AgentResourceRef;
  boundTargets: readonly AgentResourceRef[];
  boundResources: readonly BoundAgentResourceSnapshot[];
  /** The capabilities that the tool has declared. The call can use no others. */
  requiredCapabilities: readonly AgentCapability[];
  platformCapabilities: readonly AgentPlatformCapability[];
  /** Whether to act as root on the server. */
  asRoot?: boolean;
  /**
   * Nobody has said yes to this call, and the permission mode doesn't allow everything either. While a tool looks
   * ahead of the question, this is so only in automatic mode.
   */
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
  /**
   * Called with true when a person is asked, and with false after the answer. Meanwhile the time limit of the
   * call stands still.
   */
  waiting?: ResourceScope['waiting'];
  changing?: ResourceScope['changing'];
  /** The only way to this machine. */
  localCall?: LocalCall;
}

export interface AgentLookContext extends AgentToolContext {
  /** The files that the conversation has changed, or may have changed, without asking anybody. */
  unaskedChanges: readonly UnaskedChange[];
  /**
   * Whether this resource may already be looked at. Once the model has read a secret, a path or a name could
   * carry it to another machine, which then hears of it only after the yes.
   */
  mayTell(ref: AgentResourceRef): boolean;
}

export interface UnaskedChange {
  ref: AgentResourceRef;
  path: string;
  runId: string;
  /** For a change of an earlier task: the digests and paths that the person was shown since. */
  seen?: readonly string[];
  /** Another file may have come to the path, of which the records of changes there know nothing. */
  mayBeOther?: boolean;
  /** A file that was changed as root may be closed to the login itself. */
  asRoot?: boolean;
}
