export interface AgentToolResult {
  ok: boolean;
  /** The result itself, which can be any JSON value. */
  data?: unknown;
  /** A description of the server, which the model gets together with the first result from there. */
  server?: Record<string, string | undefined>;
  /** A message for people. Tools that act on this machine give a code instead. */
  error?: string;
  /** If `localWorkspace` is set, the result comes from this machine, and only a summary of it is stored. */
  metadata?: Record<string, unknown>;
}
