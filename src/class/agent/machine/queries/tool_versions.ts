import type { QueryRun } from './query_run';

const LIMITS = { timeoutMs: 2000, maxBytes: 8192 };
const MAX_LINE_LENGTH = 128;

/** How each of them is called, and all that it may print: anything more is no version. */
const TOOLS = {
  // Some makers of systems add their own build in brackets.
  git: { names: ['git'], line: /^git version (\d+\.\d+[\da-z.+-]*)(?: \([\w .-]+\))?$/i },
  node: { names: ['node'], line: /^v(\d+\.\d+\.\d+(?:-[\da-z.+-]+)?)$/i },
  python: { names: ['python3', 'python'], line: /^Python (\d+\.\d+\.\d+[\da-z.+-]*)$/i },
};

export type VersionedTool = keyof typeof TOOLS;
export const VERSIONED_TOOLS = Object.keys(TOOLS) as VersionedTool[];

export async function readToolVersions(run: QueryRun, tools: readonly VersionedTool[]) {
  const items = [];
  for (const tool of tools) {
    const version = await readVersion(run, tool);
    items.push({
      tool,
      availability: version === null ? 'unavailable' : 'available',
      version,
      code: version === null ? 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE' : null,
    });
  }
  return { items };
}

async function readVersion(run: QueryRun, tool: VersionedTool): Promise<string | null> {
  const { names, line } = TOOLS[tool];
  const program = await run.find(names);
  if (program === null) return null;
  const { status, exitCode, stdout, stderr } = await run.run(program, ['--version'], LIMITS);
  if (status !== 'completed' || exitCode !== 0) return null;
  const text = [stdout, stderr]
    .filter((output) => output.trim() !== '')
    .join('\n')
    .trim();
  return (text.length <= MAX_LINE_LENGTH && line.exec(text)?.[1]) || null;
}
