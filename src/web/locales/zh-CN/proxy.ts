export default {
  label: {
    proxyType: '代理方式',
    proxyId: '代理',
  },
  rules: {
    proxyId: '请选择代理',
  },
  pla: {
    proxyId: '请选择代理',
  },
  handel: {
    test: '测试',
    add: '添加代理',
  },
  proxyType: {
    text1: '暂不使用',
    text2: '代理',
    text3: 'SSH隧道',
  },
} as const;
