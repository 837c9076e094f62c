/** What one step of a test may take on a busy machine. Nothing but a step that would never come ends by it. */
export const PATIENCE_MS = 60_000;
