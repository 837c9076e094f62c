export default {
  connectNow: '立即連線',
  testConnect: '測試連線',
  cancel: '取消',
  save: '儲存',
  login: '確認',
};
