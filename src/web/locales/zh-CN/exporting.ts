/**
 * Warning for an export in plain text. `hosts`, `ftp` and `panels` are noun phrases, not
 * sentences, so that they can stand at `{holds}`.
 */
export default {
  title: '导出明文数据',
  warning: '文件会以明文包含{holds}。任何拿到文件的人都能读取，请妥善保管，用完删除。',
  hosts: '服务器、登录凭证、代理和快捷命令，连同全部密码和私钥',
  ftp: 'FTP 连接和代理，连同全部密码',
  panels: '面板和代理，连同全部密钥和密码',
} as const;
