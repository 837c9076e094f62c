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
    description: '当前 FTP 服务器已连接，打开文件管理器开始操作。',
    action: '文件管理',
    actionDescription: '浏览、上传、下载和整理远程文件',
  },
  side: {
    addFtp: '服务器',
    ipValuePlo: '请输入主机名称或IP',
    importTit: '导入结果',
    handel: {
      connect: '连接',
    },
  },
  ftpModel: {
    tit: '添加服务器',
    editTit: '编辑服务器',
    connectionSubtitle: '配置 FTP 连接信息',
    delTit: '删除服务器',
    delTxt: '正在删除服务器信息，是否继续?',
    config: '高级选项',
    label: {
      host: '主机名',
      user: '用户名',
      pass: '密码',
      secure: '加密',
      anonymous: '用户类型',
      anonymousList: {
        convention: '常规',
        anonymity: '匿名',
      },
    },
    rules: {
      host: '主机名不能为空',
      user: '用户名不能为空',
      pass: '密码不能为空',
      remark: '备注',
    },
    pla: {
      name: '请输入FTP名称',
      host: '请输入主机名',
      user: '请输入用户名',
      pass: '请输入密码',
      secure: '请选择加密',
    },
    configModel: {
      timeout: '响应超时',
      unit: '秒',
      open: '开启',
      close: '关闭',
      keepAliveInterval: '间隔秒数',
      ipProtocol: 'IP协议版本',
      Keepalives: '连接保持',
      ipProtocolList: {
        auto: '自动',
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
  group: {
    tit: '添加分组',
    delTit: '删除FTP',
    delTxt: '正在删除FTP分组，是否继续?',
    defaultName: '不分组',
    from: {
      name: '名称',
    },
  },
  content: {
    pasteElsewhere: '这些文件是在另一台服务器或另一个账号上剪切的。仍要移动当前服务器上路径相同的文件吗？',
    connectErr: 'FTP连接失败',
    table: {
      noData: '暂无数据',
    },
  },
} as const;
