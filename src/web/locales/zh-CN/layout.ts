export default {
  navigation: '主导航',
  moreTabs: '更多标签',
  minimise: '最小化',
  maximise: '最大化',
  restore: '还原',
  close: '关闭',
  reload: '重新加载',
} as const;
