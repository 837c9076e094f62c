export default {
  label: {
    proxyType: 'Proxy mode',
    proxyId: 'Proxy',
  },
  rules: {
    proxyId: 'Select a proxy',
  },
  pla: {
    proxyId: 'Select a proxy',
  },
  handel: {
    test: 'Test',
    add: 'Add proxy',
  },
  proxyType: {
    text1: 'None',
    text2: 'Proxy',
    text3: 'SSH tunnel',
  },
};
