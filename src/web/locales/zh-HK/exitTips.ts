export default {
  tit: '提示',
  message1: '连接成功',
  message2: '测试成功',
  welcome: '输入安全密码',
};
