export default {
  navigation: '主导航',
  foldPane: '隐藏侧边栏',
  unfoldPane: '显示侧边栏',
  moreTabs: '更多标签',
  minimise: '最小化',
  maximise: '最大化',
  restore: '还原',
  close: '关闭',
  reload: '重新加载',
} as const;
