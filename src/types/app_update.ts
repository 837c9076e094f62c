/** A released version, as the cloud service lists it. */
export interface Release {
  id: number | string;
  version: string;
  /** True for the current version. */
  is_latest: boolean;
  /** Seconds since the epoch. */
  createdAt: number;
  /** What has changed, in Markdown. */
  changelog: string;
}

export const UpdateStatus = {
  CHECKING: 0,
  DOWNLOADING: 1,
  DOWNLOADED: 2,
  ERROR: 3,
  AVAILABLE: 4,
  NO_AVAILABLE: 5,
} as const;

export interface UpdateEvent {
  status: (typeof UpdateStatus)[keyof typeof UpdateStatus];
  message: string;
  /** The percentage done, with two decimals. */
  progress?: string;
}
