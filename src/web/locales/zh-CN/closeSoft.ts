export default {
  txt: '您点击了关闭按钮，您想要：',
  exit: '不再提示',
} as const;
