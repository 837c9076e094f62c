import type { TextPath } from '../../locales/paths';

/** Tools for this machine that have the same name on screen as the tools that do the same on servers. */
export const SAME_ON_SERVERS: Record<string, string> = {
  local_command_exec: 'terminal_exec',
  local_file_delete: 'file_delete',
  local_file_rollback: 'file_rollback',
  local_file_write_atomic: 'file_write_atomic',
  native_file_list: 'file_list',
  native_file_read: 'file_read',
  native_file_stat: 'file_stat',
  native_port_list: 'ssh_port_list',
  native_process_list: 'ssh_process_list',
};

/** Parameters whose names are among the program's other texts. */
export const PARAMETER_NAMES: Record<string, TextPath> = {
  cwd: 'localWorkspace.fields.directory',
  name: 'word.name',
  host: 'word.host',
  port: 'word.port',
  sizeBytes: 'word.size',
  modifiedAt: 'word.modified',
  query: 'localWorkspace.files.search.query',
};
