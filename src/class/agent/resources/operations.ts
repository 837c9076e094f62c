/** What can be done on a host or an FTP server, whichever way leads there. */
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { TextEncoding } from '../../../types/text_encoding';
import type { SiteMatches } from './ftp_search';

export interface AgentCommandResult {
  stdout: string;
  stderr: string;
  /** Null when the server has told none. */
  exitCode: number | null;
  /** What ended the command; empty when it ended by itself. */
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
  /** For a change that may not be cut in half: whatever ends the wait for it, it is carried out. */
  runsToEnd?: boolean;
  /** The time limit only ends the wait for it. */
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
  /** Of the whole file, where it was fetched. */
  sha256?: string;
}

/** A file may be replaced by a new one only while it holds what was read of it. */
export interface Overwriting {
  overwrite: boolean;
  expectedSha256?: string | undefined;
}

/** Each takes what it acts on and gives what the model is shown. */
export interface ResourceOperations {
  command(command: AgentCommand): Promise<AgentCommandResult>;
  /** For more of a command that goes on. */
  waitFor(running: number, limitMs: number): Promise<AgentCommandResult>;
  context(): Promise<Record<string, unknown>>;
  list(path: string): Promise<unknown[]>;
  stat(path: string): Promise<Record<string, unknown>>;
  /** In its own encoding, where none is given. */
  read(path: string, offset: number, limit: number, encoding?: TextEncoding): Promise<AgentFilePage>;
  /** The whole file. */
  fetch(path: string, maxBytes: number): Promise<Buffer>;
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

/** Of the tool call that an operation belongs to. */
export interface ResourceScope {
  boundResources: readonly BoundAgentResourceSnapshot[];
  requiredCapabilities: readonly AgentCapability[];
  /** No other call has the same one: by it the operations of a call are known. */
  signal: AbortSignal;
  /** Its calls share their logins to hosts. Empty for what the person does. */
  runId?: string;
  /** By which what it changes is found again. */
  toolCallId?: string;
  /** On hosts, by `sudo`. */
  asRoot?: boolean;
  /** Told when a person is asked about something before the work can go on, and when it does. */
  waiting?: ((begun: boolean) => void) | undefined;
  /** Told before the first operation that may change something: until then nothing can be half done. */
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
  /** Throws when one of them may no longer be used. */
  assertCurrentResources(resources: readonly BoundAgentResourceSnapshot[]): void;
  /**
   * Kills what a call has left running on servers. Whoever carries out a call ends it so, however it
   * went; afterwards it reaches no resource any more.
   */
  endCall(scope: Pick<ResourceScope, 'signal'>): Promise<void>;
};
