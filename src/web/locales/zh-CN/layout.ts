/**
 * Labels for the window frame and side bar. `crashedDetail` reassures the user that terminal
 * commands kept running and that only recent output is shown.
 */
export default {
  crashed: '窗口意外关闭，已重新打开',
  crashedDetail: '终端里的命令没有中断。这里显示的是它们最近的输出。',
  navigation: '主导航',
  foldPane: '隐藏侧边栏',
  unfoldPane: '显示侧边栏',
  moreTabs: '更多标签',
  minimise: '最小化',
  maximise: '最大化',
  restore: '还原',
  reload: '重新加载',
} as const;
