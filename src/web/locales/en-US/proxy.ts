/**
 * Holds a single label, for the choice of the proxy mode.
 */
export default {
  label: {
    proxyType: 'Proxy mode',
  },
};
