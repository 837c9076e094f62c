export default {
  txt: '您點擊了關閉按鈕，您想要：',
  unfinished: '還有 {count} 個傳輸未完成，退出會中斷它們。',
  exit: '不再提示',
};
