export default {
  panel: 'KvPanel',
  terminal: 'SSH',
  ftp: 'FTP',
  sftp: 'SFTP',
  terminalSftp: 'Combined',
  command: 'Toolbox',
  packUp: 'Hide',
  unfold: 'Unfold',
};
