/** The signed-in person, as the cloud service names them. */
export interface CloudUser {
  phone?: string | null;
  mail?: string | null;
  /** The URL of the picture. */
  avatar?: string | null;
}

/** A request that comes from the browser to sign this program in to an account. */
export interface LoginOffer {
  code: string;
  /** The account's name; empty when it has none. */
  name: string;
}

export interface CloudSubscription {
  id: string | number;
  product_name: string;
  /** Seconds since the epoch. */
  effectiveTimeUnix: number;
}

export const SyncStatus = {
  pending: 0,
  loading: 1,
  success: 2,
  error: 3,
  authorizationFailed: 4,
  none: 5,
} as const;

/** The result of the last sync, whether the person or the program started it. */
export interface SyncResult {
  /** Milliseconds since the epoch. */
  at: number;
  /** One of `SyncStatus`. */
  status: number;
  /** Why the sync has failed. */
  message: string;
}

/** One step of a sync that the person started. */
export interface SyncEvent {
  type: 'pull' | 'push';
  status: number;
  done: number;
  total: number;
  message: string;
}
