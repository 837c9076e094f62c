/**
 * Button labels in traditional Chinese, with “連線” for connecting.
 */
export default {
  connectNow: '立即連線',
  testConnect: '測試連線',
  login: '確認',
};
