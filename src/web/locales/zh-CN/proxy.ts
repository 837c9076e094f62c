export default {
  label: {
    proxyType: '代理方式',
  },
  rules: {
    proxyId: '请选择代理',
  },
  pla: {
    proxyId: '请选择代理',
  },
  handel: {
    add: '添加代理',
  },
  proxyType: {
    text1: '暂不使用',
  },
} as const;
