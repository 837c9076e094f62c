/**
 * Labels for the window frame, side bar and tabs, and the notice that the window was reopened
 * after closing unexpectedly.
 */
export default {
  crashed: '視窗意外關閉，已重新開啟',
  crashedDetail: '終端裡的命令沒有中斷。這裡顯示的是它們最近的輸出。',
  navigation: '主導覽',
  foldPane: '隱藏側邊欄',
  unfoldPane: '顯示側邊欄',
  moreTabs: '更多標籤頁',
  minimise: '最小化',
  maximise: '最大化',
  restore: '還原',
  reload: '重新載入',
} as const;
