export type LocalWslFailureCode =
  | 'LOCAL_WSL_NOT_INSTALLED'
  | 'LOCAL_WSL_QUERY_FAILED'
  | 'LOCAL_WSL_QUERY_TIMEOUT'
  | 'LOCAL_WSL_OUTPUT_LIMIT'
  | 'LOCAL_WSL_LAUNCHER_INVALID';

/** Version and default mark are both null when the launcher is too old to tell them. */
export interface LocalWslDistribution {
  name: string;
  version: 1 | 2 | null;
  isDefault: boolean | null;
}

/** What one look at the machine's WSL found. A failure is told by its code alone. */
export type LocalWslDiscovery =
  | { status: 'unsupported' }
  | { status: 'unavailable'; executable: string | null; code: LocalWslFailureCode }
  | {
      status: 'ready';
      executable: string;
      distributions: LocalWslDistribution[];
      versionInfo: 'available' | 'unavailable';
      launchSupported: true;
    };
