export default {
  label: {
    proxyType: '代理方式',
    proxyId: '代理',
  },
  rules: {
    proxyId: '請選擇代理',
  },
  pla: {
    proxyId: '請選擇代理',
  },
  handel: {
    test: '測試',
    add: '新增代理',
  },
  proxyType: {
    text1: '暫不使用',
    text2: '代理',
    text3: 'SSH隧道',
  },
};
