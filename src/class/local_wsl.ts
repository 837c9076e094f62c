import type { LocalWslDiscovery } from '../types/local_wsl';

/** Finds the distributions that Windows can run. */
export async function discoverLocalWsl(assertCurrent: () => void): Promise<LocalWslDiscovery> {
  assertCurrent();
  return { status: 'unsupported' };
}

/** What lies behind an unavailable answer, for the error log. Known for that very object alone. */
export function getLocalWslFailure(_discovery: LocalWslDiscovery): Error | undefined {
  return undefined;
}
