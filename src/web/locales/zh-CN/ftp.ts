/**
 * Texts for the FTP workspace: empty screens, the connection form and file messages. In
 * `secureList`, `val1` is plain text, `val2` explicit encryption, where the connection starts
 * plain and then switches to TLS, and `val3` implicit encryption, where TLS starts at once.
 * `pasteElsewhere` asks before a risky move: the files were cut on another server or account, so
 * going on moves whatever has the same paths on the present server.
 */
export default {
  empty: {
    title: '开始管理远程文件',
    description: '添加 FTP 服务器，集中完成文件浏览、上传下载与目录管理。',
    choose: '从服务器列表中打开一台，即可浏览、上传和下载文件。',
    feature1: '统一管理多个 FTP 站点',
    feature2: '支持导入已有连接配置',
    feature3: '常用服务器快速再次连接',
  },
  workspaceEmpty: {
    title: '开始文件管理',
    description: '打开文件管理器开始操作。',
    action: '文件管理',
    actionDescription: '浏览、上传、下载和整理远程文件',
  },
  side: {
    importTit: '导入结果',
  },
  ftpModel: {
    connectionSubtitle: '配置 FTP 连接信息',
    config: '高级选项',
    label: {
      secure: '加密',
      anonymous: '用户类型',
      anonymousList: {
        convention: '常规',
        anonymity: '匿名',
      },
    },
    pla: {
      name: '请输入FTP名称',
      secure: '请选择加密',
    },
    configModel: {
      timeout: '响应超时',
      unit: '秒',
      open: '开启',
      close: '关闭',
      keepAliveInterval: '间隔秒数',
      ipProtocol: 'IP协议版本',
      Keepalives: '保持连接',
      ipProtocolList: {
        IPv4: 'IPv4',
        IPv6: 'IPv6',
      },
    },
    secureList: {
      val1: '明文',
      val2: '显式加密',
      val3: '隐式加密',
    },
  },
  content: {
    pasteElsewhere: '这些文件是在另一台服务器或另一个账号上剪切的。仍要移动当前服务器上路径相同的文件吗？',
    connectErr: 'FTP连接失败',
  },
} as const;
