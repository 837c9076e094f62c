export default {
  panel: 'KvPanel',
  terminal: 'Terminal',
  ftp: 'FTP',
  sftp: 'Files',
  terminalSftp: 'Combined',
  command: 'Toolbox',
  packUp: 'Hide',
  unfold: 'Unfold',
};
