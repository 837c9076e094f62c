const LIMIT = 10_000;

/**
 * Runs a call of the settings service that must not hold the page up. Throws when it takes too long or is
 * aborted.
 */
export async function withSettingsTimeout<T>(call: () => Promise<T>, signal: AbortSignal): Promise<T> {
  const disposed = () => new DOMException('Startup settings view disposed', 'AbortError');
  if (signal.aborted) throw disposed();
  const settled = new AbortController();
  const givenUp = new Promise<never>((_, reject) => {
    const timer = setTimeout(() => reject(new Error('Startup settings timed out')), LIMIT);
    settled.signal.addEventListener('abort', () => clearTimeout(timer));
    signal.addEventListener('abort', () => reject(disposed()), { signal: settled.signal });
  });
  try {
    return await Promise.race([call(), givenUp]);
  } finally {
    settled.abort();
  }
}
