/**
 * Supplies labels for buttons; the one under login reads “OK”.
 */
export default {
  connectNow: 'Connect',
  testConnect: 'Test',
  login: 'OK',
};
