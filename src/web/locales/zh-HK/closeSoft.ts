export default {
  txt: '您點擊了關閉按鈕，您想要：',
  exit: '不再提示',
};
