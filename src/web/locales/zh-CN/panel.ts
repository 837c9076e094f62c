/**
 * Texts for the list of panel servers, their web pages, and adding or installing a panel. Under
 * `popup.setup`, `own` is the label for a panel that is already installed and `ownerNode` the one
 * for a panel that isn't. The two deletions differ in reach: `group.del.text` warns that the
 * group's panels leave the list too, while `del.text` states that the panel on the server is
 * untouched. Closing during an installation interrupts it, which `xtermModel.install` must make
 * clear. The values are `{name}` for an unsaved page, `{file}` for a save result and `{host}` for
 * the server to install on.
 */
export default {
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
    open: '打开面板',
  },
  rebind: {
    action: '重新绑定 IP',
    success: '已重新绑定，正在恢复连接',
    failed: 'IP 重新绑定失败，请稍后重试',
    trust: '信任新证书',
  },
  console: {
    place: '面板网页',
    closeError: '面板网页关闭失败，请重试',
    unsaved: '“{name}”的页面中有未保存的内容，关闭后将丢失。确定关闭吗？',
    saved: '{file}：已保存',
    notSaved: '{file}：没有保存',
  },
  group: {
    placeholder: '全部分组',
    del: {
      text: '其中的面板也会从列表中删除。',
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
      title: '安装面板',
    },
    form: {
      label: {
        secretKey: '面板密钥',
        xtermAdd: '同时添加到终端列表',
        xtermAddHint: '开启后可为该服务器选择分组和代理',
      },
      rules: {
        secretKey: '面板密钥不能为空',
      },
      plo: {
        title: '请输入面板名称',
        secretKey: '请输入面板密钥',
        url: '请输入网址',
      },
      tooltip: {
        secretKey: '登录面板 > 设置 > 面板设置 > 客户端访问',
      },
    },
    result: {
      txt: '面板已安装，请记下登录信息',
    },
    xtermModel: {
      failed: '面板没有安装成功，下方的输出说明了原因。',
      needsRoot: '安装需要使用 root 用户，或无需输入密码的 sudo。',
      install: {
        txt: '关闭会中断正在进行的安装。',
        end: '中断安装',
      },
    },
  },
  del: {
    tit: '删除面板',
    text: '只从此列表中删除，服务器上的面板不受影响。',
  },
} as const;
