export default {
  txt: '您点击了关闭按钮，您想要：',
  unfinished: '还有 {count} 个传输未完成，退出会中断它们。',
  exit: '不再提示',
} as const;
