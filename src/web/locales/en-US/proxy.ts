export default {
  label: {
    proxyType: 'Proxy mode',
    proxyId: 'Proxy',
  },
  rules: {
    proxyId: 'Please select proxy',
  },
  pla: {
    proxyId: 'Proxise',
  },
  handel: {
    test: 'Test',
    add: 'Add Proxy',
  },
  proxyType: {
    text1: 'None',
    text2: 'Proxy',
    text3: 'SSH Tunnel',
  },
};
