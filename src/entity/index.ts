/** The tables of all databases. They are listed one by one, so that no table is created in two files. */
import type { SQLiteTable } from 'drizzle-orm/sqlite-core';
import { Account } from './account';
import { AgentArtifact } from './agent_artifact';
import { AgentConversation, AgentRun, AgentRunEvent } from './agent_conversation';
import { AgentDraft } from './agent_draft';
import { AgentFileChange } from './agent_file_change';
import { AgentMemory } from './agent_memory';
import { AgentSchemaMigration } from './agent_schema_migration';
import { AgentApproval, AgentPermissionGrant, AgentToolCall } from './agent_tool_call';
import { AiModelEntity, AiProviderEntity } from './ai_provider';
import { CloudSync } from './cloud_sync';
import { CloudSyncNote } from './cloud_sync_note';
import { Command, CommandGroup, CommandSort } from './command';
import { FileBesideEntity } from './file_beside';
import { FtpConnection, FtpGroup, FtpSort } from './ftp';
import { Panel, PanelGroup } from './panel';
import { SavedProxy } from './proxy';
import { TermGroup, TermGroupClosure } from './term_group';
import { Terminal } from './terminal';
import { TerminalCredential } from './terminal_credential';
import { TransferQueue, TransferTask } from './transfer';

/** The tables of `db/app.db`: the saved configuration, which takes part in cloud sync. */
export const APP_ENTITIES: SQLiteTable[] = [
  Account,
  AiModelEntity,
  AiProviderEntity,
  CloudSync,
  CloudSyncNote,
  Command,
  CommandGroup,
  CommandSort,
  FtpConnection,
  FtpGroup,
  FtpSort,
  Panel,
  PanelGroup,
  SavedProxy,
  Terminal,
  TerminalCredential,
  TermGroup,
  TermGroupClosure,
];

/** The tables of `db/agent.db`: the data of the agent's runs, which never leaves this machine. */
export const AGENT_ENTITIES: SQLiteTable[] = [
  AgentConversation,
  AgentRun,
  AgentRunEvent,
  AgentToolCall,
  AgentArtifact,
  AgentApproval,
  AgentPermissionGrant,
  AgentMemory,
  AgentSchemaMigration,
  AgentFileChange,
  AgentDraft,
];

/** The tables of `db/transfers.db`: transfers and temporary files, which change many times a second. */
export const TRANSFER_ENTITIES: SQLiteTable[] = [TransferQueue, TransferTask, FileBesideEntity];
