/**
 * Button labels: connect now, test the connection, and confirm, which has the key `login`.
 */
export default {
  connectNow: '立即连接',
  testConnect: '测试连接',
  login: '确认',
} as const;
