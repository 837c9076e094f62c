/**
 * Supplies three short labels; the one under command reads “Toolbox”.
 */
export default {
  ftp: 'FTP',
  terminalSftp: 'Combined',
  command: 'Toolbox',
};
