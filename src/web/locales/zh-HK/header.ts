/**
 * Names of the main sections; `terminalSftp` is the combined view.
 */
export default {
  ftp: 'FTP',
  terminalSftp: '整合',
  command: '工具箱',
};
