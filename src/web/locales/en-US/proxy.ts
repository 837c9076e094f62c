export default {
  label: {
    proxyType: 'Proxy mode',
  },
  rules: {
    proxyId: 'Select a proxy',
  },
  pla: {
    proxyId: 'Select a proxy',
  },
  handel: {
    add: 'Add proxy',
  },
  proxyType: {
    text1: 'None',
  },
};
