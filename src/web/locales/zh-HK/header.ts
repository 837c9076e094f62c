export default {
  panel: '面板',
  terminal: '終端',
  ftp: 'FTP',
  sftp: '檔案',
  terminalSftp: '整合',
  command: '工具箱',
  packUp: '收起',
  unfold: '展開',
};
