export interface AgentToolResult {
  ok: boolean;
  /** Any JSON value. */
  data?: unknown;
  /** What the model is told of a server with the first result from it. */
  server?: Record<string, string | undefined>;
  /** For people; of tools that act on this machine a code. */
  error?: string;
  /** `localWorkspace` marks what came from this machine: only a summary of it is stored. */
  metadata?: Record<string, unknown>;
}
