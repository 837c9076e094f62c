export default {
  tit: '提示',
  message1: '連線成功',
  message2: '測試成功',
  welcome: '輸入安全密碼',
};
