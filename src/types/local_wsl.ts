export type LocalWslFailureCode =
  | 'LOCAL_WSL_NOT_INSTALLED'
  | 'LOCAL_WSL_QUERY_FAILED'
  | 'LOCAL_WSL_QUERY_TIMEOUT'
  | 'LOCAL_WSL_OUTPUT_LIMIT'
  | 'LOCAL_WSL_LAUNCHER_INVALID';

/**
 * An installed distribution. `version` and `isDefault` are both null when the WSL launcher is too old to tell
 * them.
 */
export interface LocalWslDistribution {
  name: string;
  version: 1 | 2 | null;
  isDefault: boolean | null;
}

/** The result of looking for WSL on this machine. A failure has only a code. */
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
