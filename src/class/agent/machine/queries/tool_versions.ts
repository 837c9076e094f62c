const MAX_LINE_LENGTH = 128;

/**
 * The names of each tool's program, and all that it may print when asked for its version. Any other output is
 * refused.
 */
const TOOLS = {
  // Some makers of systems add their own build in brackets.
  git: { names: ['git'], line: /^git version (\d+\.\d+[\da-z.+-]*)(?: \([\w .-]+\))?$/i },
  node: { names: ['node'], line: /^v(\d+\.\d+\.\d+(?:-[\da-z.+-]+)?)$/i },
  python: { names: ['python3', 'python'], line: /^Python (\d+\.\d+\.\d+[\da-z.+-]*)$/i },
};

export type VersionedTool = keyof typeof TOOLS;
export const VERSIONED_TOOLS = Object.keys(TOOLS) as VersionedTool[];

export const programsOf = (tool: VersionedTool) => TOOLS[tool].names;

/** Finds the versions in what the tools have printed. */
export function describeVersions(tools: readonly VersionedTool[], texts: readonly (string | null)[]) {
  const items = tools.map((tool, index) => {
    const version = versionIn(texts[index]?.trim() ?? '', tool);
    return {
      tool,
      availability: version === null ? 'unavailable' : 'available',
      version,
      code: version === null ? 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE' : null,
    };
  });
  return { items };
}

const versionIn = (text: string, tool: VersionedTool): string | null =>
  (text.length <= MAX_LINE_LENGTH && TOOLS[tool].line.exec(text)?.[1]) || null;
