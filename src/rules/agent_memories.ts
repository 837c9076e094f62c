/** A memory is about what a run did, about a lasting fact, or about how the person wants things done. */
export const MEMORY_KINDS = ['episodic', 'semantic', 'preference'] as const;
export type AgentMemoryKind = (typeof MEMORY_KINDS)[number];

/** A memory with the scope "terminal" is used only in runs on the saved host that it is about. */
export const MEMORY_SCOPES = ['global', 'terminal'] as const;
export type AgentMemoryScope = (typeof MEMORY_SCOPES)[number];

export const MEMORY_STATUSES = ['active', 'expired', 'deleted'] as const;
export type AgentMemoryStatus = (typeof MEMORY_STATUSES)[number];

export const MAX_MEMORY_CONTENT_CHARS = 12_000;
export const MAX_MEMORY_TAGS = 20;
export const MAX_MEMORY_TAG_CHARS = 64;
