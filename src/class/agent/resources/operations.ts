/** What can be done on a host or an FTP server, whichever way leads there. */
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { TextEncoding } from '../../../types/text_encoding';
import type { SiteMatches } from './ftp_search';

export interface AgentCommandResult {
  stdout: string;
  stderr: string;
  /** Null if the server has told none. */
  exitCode: number | null;
  /** The signal that ended the command; empty if it ended by itself. */
  signal: string;
  durationMs: number;
  /** The output was longer than asked for. */
  truncated: boolean;
  /** The number of a command that goes on after its time limit. */
  running?: number;
}

export interface AgentCommand {
  command: string;
  timeoutMs?: number;
  maxOutputChars?: number;
  /** For a change that may not be cut in half: it is carried out even if nobody waits for it any more. */
  runsToEnd?: boolean;
  /** The time limit only ends the wait, and the command goes on. */
  mayTakeLong?: boolean;
}

/** `limit` counts bytes; a page ends at a whole character. */
export interface AgentFilePage {
  path: string;
  offset: number;
  limit: number;
  bytesRead: number;
  /** Where the next page begins. */
  nextOffset: number;
  sizeBytes: number;
  content: string;
  encoding: string;
  eof: boolean;
  /** The digest of the whole file, if all of it was fetched. */
  sha256?: string;
}

/** With `expectedSha256`, a file is replaced only while it still holds the text that was read. */
export interface Overwriting {
  overwrite: boolean;
  expectedSha256?: string | undefined;
}

/** Each operation takes what it acts on, and gives what the model is shown. */
export interface ResourceOperations {
  command(command: AgentCommand): Promise<AgentCommandResult>;
  /** Waits for more of a command that still runs. */
  waitFor(running: number, limitMs: number): Promise<AgentCommandResult>;
  context(): Promise<Record<string, unknown>>;
  list(path: string): Promise<unknown[]>;
  stat(path: string): Promise<Record<string, unknown>>;
  /** Reads a page of a file in its own encoding, unless another one is given. */
  read(path: string, offset: number, limit: number, encoding?: TextEncoding): Promise<AgentFilePage>;
  /** Gives the whole file. */
  fetch(path: string, maxBytes: number): Promise<Buffer>;
  /** Fails if a file or folder can't be searched. */
  assertSearchable(path: string): Promise<void>;
  search(path: string, query: string, maxMatches: number): Promise<SiteMatches>;
  mkdir(path: string): Promise<unknown>;
  rename(oldPath: string, newPath: string, overwrite: boolean): Promise<Record<string, unknown>>;
  delete(path: string): Promise<Record<string, unknown>>;
  chmod(path: string, mode: number): Promise<Record<string, unknown>>;
  upload(path: string, content: Buffer, overwriting: Overwriting): Promise<Record<string, unknown>>;
}
export type ResourceOperation = keyof ResourceOperations;
export type ResourceResult<Operation extends ResourceOperation> = ResourceOperations[Operation] extends (
  ...args: never
) => Promise<infer Result>
  ? Result
  : never;

/** The tool call that an operation belongs to. */
export interface ResourceScope {
  boundResources: readonly BoundAgentResourceSnapshot[];
  requiredCapabilities: readonly AgentCapability[];
  /** Each call has a signal of its own, by which its operations are known. */
  signal: AbortSignal;
  /** The calls of a run share their logins to hosts. Empty for what the person does. */
  runId?: string;
  /** Stored with each change, so that the change can be found and undone. */
  toolCallId?: string;
  /** Whether to act as root, which hosts allow by `sudo`. */
  asRoot?: boolean;
  /**
   * Called with true when a person is asked something before the work can go on, and with false when it goes
   * on.
   */
  waiting?: ((begun: boolean) => void) | undefined;
  /** Called before an operation that may change something. Until the first one nothing can be half done. */
  changing?: (() => void) | undefined;
}

export type RoutedOperation<Operation extends ResourceOperation> = (
  scope: ResourceScope,
  ref: AgentResourceRef,
  capability: AgentCapability,
  ...args: Parameters<ResourceOperations[Operation]>
) => Promise<ResourceResult<Operation>>;

/** Leads each operation to the resource of the run that it names, after all checks. */
export type AgentResourceRouter = { [Operation in ResourceOperation]: RoutedOperation<Operation> } & {
  /** Throws if one of the resources may no longer be used. */
  assertCurrentResources(resources: readonly BoundAgentResourceSnapshot[]): void;
  /**
   * Kills whatever a call has left running on servers. This has to follow each call, however it went;
   * afterwards the call reaches no resource any more.
   */
  endCall(scope: Pick<ResourceScope, 'signal'>): Promise<void>;
};
