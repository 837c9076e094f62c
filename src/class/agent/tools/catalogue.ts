/*
 * Collects the agent's tools in one list and builds registries from it. A tool that is defined
 * elsewhere but not listed here can't be found by its name or offered to a run. The list serves
 * several ends at once: runs choose from it, the page shows it, and a call that waits for a yes
 * looks its tool up in it again. The files that define the tools don't register themselves, so a
 * new tool needs both an import and a place in the list.
 */
import { versioned } from '../records/page_records';
import { artifactDiffTool } from './artifact_diff';
import { fileUploadArtifactTool, ftpUploadArtifactTool } from './artifact_upload';
import { artifactReadTool, artifactSearchTool } from './artifacts';
import { ftpPatchTool, ftpReadTool, ftpSearchTool, ftpWriteGuardedTool } from './ftp_texts';
import { nativeCommandExecTool, nativeCommandWaitTool, nativeResourceContextTool } from './local_command';
import { localNativeFileTools } from './local_files';
import {
  nativePortListTool,
  nativeProcessListTool,
  nativeSystemInfoTool,
  nativeToolVersionsTool,
} from './local_system';
import { AgentToolRegistry } from './registry';
import {
  fileChmodTool,
  fileListTool,
  fileMkdirTool,
  fileRenameTool,
  ftpContextTool,
  ftpDeleteTool,
  ftpListTool,
  ftpMkdirTool,
  ftpRenameTool,
  ftpStatTool,
} from './remote_files';
import { resourceCompareTool } from './resource_compare';
import { resourceCopyTool } from './resource_copy';
import { sshCommandLookupTool } from './server/command_lookup';
import {
  dockerContainerActionTool,
  dockerContainerInspectTool,
  dockerContainerLogsTool,
  dockerContainerStatsTool,
} from './server/containers';
import { dockerContainerListTool, dockerContextTool, dockerImageListTool } from './server/docker';
import { fileDeleteTool } from './server/file_delete';
import { fileSearchTool, fileTailTool } from './server/file_excerpts';
import { fileChecksumTool, fileCountTool } from './server/file_figures';
import { fileFindTool } from './server/file_find';
import { filePatchAtomicTool } from './server/file_patch';
import { fileReadTool } from './server/file_read';
import { fileRollbackTool } from './server/file_rollback';
import { fileStatTool } from './server/file_stat';
import { fileWriteAtomicTool } from './server/file_write';
import { networkProbeTool, networkStatusTool, portListTool } from './server/network';
import { packageActionTool, packageQueryTool } from './server/packages';
import { processSignalTool } from './server/process_signal';
import { processInspectTool, processListTool } from './server/processes';
import { serviceActionTool } from './server/service_action';
import { journalQueryTool, serviceListTool, serviceStatusTool } from './server/services';
import { directoryUsageTool, diskUsageTool } from './server/storage';
import { systemSnapshotTool } from './server/system_snapshot';
import { terminalContextTool, terminalExecTool } from './server/terminal';
import { webFetchTool, webSearchTool, webSourceReadTool } from './web';

/** All tools of the agent, in the order in which its model reads them. */
const TOOLS = [
  nativeResourceContextTool,
  nativeCommandExecTool,
  nativeCommandWaitTool,
  nativeSystemInfoTool,
  nativeToolVersionsTool,
  nativeProcessListTool,
  nativePortListTool,
  artifactReadTool,
  artifactSearchTool,
  artifactDiffTool,
  webSearchTool,
  webFetchTool,
  webSourceReadTool,
  terminalContextTool,
  systemSnapshotTool,
  fileTailTool,
  serviceStatusTool,
  serviceListTool,
  journalQueryTool,
  processListTool,
  processInspectTool,
  portListTool,
  fileListTool,
  fileStatTool,
  fileReadTool,
  fileSearchTool,
  fileCountTool,
  fileChecksumTool,
  fileWriteAtomicTool,
  fileRollbackTool,
  serviceActionTool,
  fileFindTool,
  sshCommandLookupTool,
  diskUsageTool,
  directoryUsageTool,
  networkStatusTool,
  networkProbeTool,
  packageQueryTool,
  processSignalTool,
  packageActionTool,
  filePatchAtomicTool,
  fileMkdirTool,
  fileRenameTool,
  fileDeleteTool,
  fileChmodTool,
  fileUploadArtifactTool,
  dockerContextTool,
  dockerContainerListTool,
  dockerContainerInspectTool,
  dockerContainerLogsTool,
  dockerContainerStatsTool,
  dockerContainerActionTool,
  dockerImageListTool,
  terminalExecTool,
  ftpContextTool,
  ftpListTool,
  ftpStatTool,
  ftpReadTool,
  ftpSearchTool,
  ftpMkdirTool,
  ftpWriteGuardedTool,
  ftpPatchTool,
  ftpRenameTool,
  ftpDeleteTool,
  ftpUploadArtifactTool,
  resourceCompareTool,
  resourceCopyTool,
  ...localNativeFileTools,
];

/**
 * Builds a new registry on each call, so nothing registered in one shows up in another, though the
 * tool objects in them are shared. A stored call relies on the names and versions found here:
 * freezeAskedCall looks up the tool by the name in the row and refuses if the version differs or
 * the tool is gone. Raising a tool's version from 1.0.0, say, therefore ends the calls to it that
 * still wait for an answer.
 */
export function createBuiltinAgentTools(): AgentToolRegistry {
  const registry = new AgentToolRegistry();
  // Registers in the order of the list, which is the order in which descriptions come out. Moving
  // an entry in the list thus changes what the model reads first, even if no tool changes.
  for (const tool of TOOLS) registry.register(tool);
  return registry;
}

/** Every tool that a run could be offered, for the page. */
export const listTools = () => versioned({ items: createBuiltinAgentTools().descriptions() });
