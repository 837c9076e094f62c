/**
 * Texts for choosing, adding or not using a proxy; `proxyType.text1` is the choice of none.
 */
export default {
  label: {
    proxyType: '代理方式',
  },
  rules: {
    proxyId: '請選擇代理',
  },
  pla: {
    proxyId: '請選擇代理',
  },
  handel: {
    add: '新增代理',
  },
  proxyType: {
    text1: '暫不使用',
  },
};
