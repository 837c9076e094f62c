/**
 * Names of the main sections; `command` is the toolbox.
 */
export default {
  ftp: 'FTP',
  terminalSftp: '聚合',
  command: '工具箱',
} as const;
