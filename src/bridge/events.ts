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

/**
 * The page's objects for events, each with its channel. Any number of listeners can be added, and each can
 * stop again.
 */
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

/** The type of the events on each channel. A domain adds its own here. */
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
  /** Nothing is sent on these two channels; `sftp_transfer` reports both directions. */
  sftp_upload: never;
  sftp_download: never;
  ftp: FtpSessionEvent;
  ftp_upload: FtpTransferEvent;
  ftp_download: FtpTransferEvent;
  monitoring: SshStatusEvent;
  /** The events of the agent's runs. Those of one run come in order, but the first one can come late. */
  agent: AgentEventDTO;
  /** The answers of some of the watched panels. */
  panel_loads: PanelLoads[];
  panel_console: ConsoleEvent;
  /** All questions that are open now. */
  trust: TrustNotice[];
  /** The lists that have changed, here or by a sync. */
  records: RecordList[];
  /** How far an import of records from a file has come. */
  import: { done: number; total: number };
  /** All kept files that the person hasn't read about yet. */
  kept_files: KeptFile[];
  /** Files that have got another path. Text that was typed and not saved has already been moved along. */
  moved_files: MovedFile;
}

export type WindowEvent =
  | { type: 'close-requested'; closeAction: 0 | 1; platform: string; trayAvailable: boolean }
  /**
   * The program is about to end, so the page asks about running work. `isUnseen` is true if there may be
   * sessions that it can't show yet.
   */
  | { type: 'quit-requested'; isUnseen: boolean }
  /** The person has started another build than the one that is running. */
  | { type: 'build-waiting' }
  | { type: 'maximize' }
  | { type: 'unmaximize' };

export type EventPayload<C extends EventChannel> = EventPayloads[C];

export type PageEventBridges = {
  [K in EventBridgeName]: {
    /** Gives the function that stops listening. */
    on(callback: (payload: EventPayload<(typeof EVENT_BRIDGES)[K]>) => void): () => void;
  };
};
