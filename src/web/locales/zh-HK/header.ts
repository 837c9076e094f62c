export default {
  panel: '面板',
  terminal: '终端',
  ftp: 'FTP',
  sftp: '文件',
  terminalSftp: '聚合',
  command: '工具箱',
  packUp: '收起',
  unfold: '展开',
};
