export default {
  add: '面板',
  search: '搜索面板名称或服务器地址',
  empty: {
    title: '添加第一台面板服务器',
    description: '集中查看服务器运行状态、资源占用和网络流量，并快速进入管理面板。',
    feature1: '集中管理多台面板服务器',
    feature2: '实时查看系统资源状态',
    feature3: '快速打开面板进行管理',
  },
  body: {
    system: '系统',
    load: '负载',
    network: '网络',
    mem: '内存',
    disk: '磁盘',
    open: '打开面板',
  },
  rebind: {
    action: '重新绑定 IP',
    success: 'IP 重新绑定成功，正在恢复连接',
    failed: 'IP 重新绑定失败，请稍后重试',
    trust: '信任新证书',
  },
  console: {
    place: '面板网页',
    closeError: '面板网页关闭失败，请重试',
    unsaved: '“{name}”的页面中有未保存的内容，关闭后将丢失。确定关闭吗？',
  },
  group: {
    placeholder: '全部分组',
    from: {
      label: {
        name: '分组名称',
      },
    },
    del: {
      title: '删除分组',
      text: '删除分组会同时删除其中的所有面板，是否继续？',
    },
  },
  popup: {
    addTit: '添加面板',
    editTit: '编辑面板',
    configurationSubtitle: '配置面板连接与安装信息',
    verify: {
      tit: '在 {host} 上安装面板？',
      txt: '安装会自动进行，所需时间取决于服务器的网速。',
    },
    setup: {
      own: '面板已安装',
      ownerNode: '面板未安装',
    },
    install: {
      connection: '服务器连接与认证',
      panel: '面板设置',
      xterm: '终端服务器',
    },
    form: {
      label: {
        title: '面板名称',
        secretKey: '面板私钥',
        xtermAdd: '同时添加到终端列表',
        xtermAddHint: '开启后可为该服务器设置终端分组和连接代理',
      },
      rules: {
        title: '面板名称不能为空',
        secretKey: '面板私钥不能为空',
      },
      plo: {
        title: '请输入面板名称',
        secretKey: '请输入面板私钥',
        url: '请输入URL',
      },
      tooltip: {
        secretKey: '登陆面板 > 设置 > 面板设置 > 客户端访问',
      },
    },
    result: {
      tit: '安装面板',
      txt: '已完成面板安装，请留意以下面板登录信息',
    },
    xtermModel: {
      tit: '安装面板',
      failed: '面板没有安装成功，下方的输出说明了原因。',
      needsRoot: '安装需要使用 root 用户，或无需输入密码的 sudo。',
      install: {
        txt: '关闭对话框将终止面板安装，是否继续？',
      },
    },
  },
  del: {
    tit: '删除面板会话',
    text: '永久删除面板会话，是否继续？',
  },
} as const;
