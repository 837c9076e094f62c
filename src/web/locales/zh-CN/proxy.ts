/**
 * Label for the kind of proxy, at `proxy.label.proxyType`.
 */
export default {
  label: {
    proxyType: '代理方式',
  },
} as const;
