import type { TransferEvent } from '../class/transfer/types';
import type { AgentEventDTO } from '../types/agent_contract';
import type { UpdateEvent } from '../types/app_update';
import type { LoginOffer, SyncEvent } from '../types/cloud_account';
import type { FtpSessionEvent, FtpTransferEvent } from '../types/ftp_session';
import type { KeptFile } from '../types/kept_file';
import type { LocalFileSearchEvent } from '../types/local_file_search';
import type { LocalTerminalEvent } from '../types/local_terminal';
import type { LocalTransferEvent } from '../types/local_transfer';
import type { MovedFile } from '../types/moved_file';
import type { ConsoleEvent, PanelLoads } from '../types/panel';
import type { RecordList } from '../types/record_list';
import type { SshEvent, SshStatusEvent } from '../types/ssh_event';
import type { TrustNotice } from '../types/trust';

/** The page's way to hear of each channel: any number may listen, and each may stop again. */
export const EVENT_BRIDGES = {
  local_terminal_callbacks: 'local_terminal',
  local_transfer_callbacks: 'local_transfer',
  local_file_search_callbacks: 'local_file_search',
  ssh_callbacks: 'ssh',
  sftp_callbacks: 'sftp',
  sftp_transfer_callbacks: 'sftp_transfer',
  sftp_upload_callbacks: 'sftp_upload',
  sftp_download_callbacks: 'sftp_download',
  monitoring_callbacks: 'monitoring',
  update_callbacks: 'update',
  window_callbacks: 'window_event',
  ftp_callbacks: 'ftp',
  ftp_upload_callbacks: 'ftp_upload',
  ftp_download_callbacks: 'ftp_download',
  cloud_login_callbacks: 'cloud_login',
  sync_callbacks: 'sync',
  agent_callbacks: 'agent',
  panel_loads_callbacks: 'panel_loads',
  panel_console_callbacks: 'panel_console',
  trust_callbacks: 'trust',
  records_callbacks: 'records',
  import_callbacks: 'import',
  kept_files_callbacks: 'kept_files',
  moved_files_callbacks: 'moved_files',
} as const;

export type EventBridgeName = keyof typeof EVENT_BRIDGES;
export type EventChannel = (typeof EVENT_BRIDGES)[EventBridgeName];

/** What travels on each channel; a domain adds its payload here when it starts to send. */
export interface EventPayloads {
  sync: SyncEvent;
  update: UpdateEvent;
  window_event: WindowEvent;
  local_terminal: LocalTerminalEvent;
  local_file_search: LocalFileSearchEvent;
  local_transfer: LocalTransferEvent;
  cloud_login: { type: 'offer'; offer: LoginOffer } | { type: 'error'; message: string };
  ssh: SshEvent;
  sftp: SshStatusEvent;
  sftp_transfer: TransferEvent;
  /** Nothing is sent on these two: `sftp_transfer` tells of both directions. */
  sftp_upload: never;
  sftp_download: never;
  ftp: FtpSessionEvent;
  ftp_upload: FtpTransferEvent;
  ftp_download: FtpTransferEvent;
  monitoring: SshStatusEvent;
  /** What happens in the agent's runs. Of each run in order, but its first event can come late. */
  agent: AgentEventDTO;
  /** What some of the watched panels have answered. */
  panel_loads: PanelLoads[];
  panel_console: ConsoleEvent;
  /** All questions that are open now, and nothing else. */
  trust: TrustNotice[];
  /** What has changed, here or by a sync. */
  records: RecordList[];
  /** How far an import of records from a file has come. */
  import: { done: number; total: number };
  /** All of which the person hasn't read yet. */
  kept_files: KeptFile[];
  /** What was typed and not saved lies under the new path already. */
  moved_files: MovedFile;
}

export type WindowEvent =
  | { type: 'close-requested'; closeAction: 0 | 1; platform: string; trayAvailable: boolean }
  /** The program is about to end: the page asks about what runs, also about sessions that it can't show yet. */
  | { type: 'quit-requested'; isUnseen: boolean }
  /** The person has started another build than the one that runs. */
  | { type: 'build-waiting' }
  | { type: 'maximize' }
  | { type: 'unmaximize' };

export type EventPayload<C extends EventChannel> = EventPayloads[C];

export type PageEventBridges = {
  [K in EventBridgeName]: {
    /** Gives back the way to stop listening. */
    on(callback: (payload: EventPayload<(typeof EVENT_BRIDGES)[K]>) => void): () => void;
  };
};
