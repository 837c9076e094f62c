/**
 * Texts for name conflicts in the target folder. Each `footTip` variant takes just the counts it
 * shows: `footTip` needs `{cover}` and `{skip}`, `footTipMerge` `{merge}` and `{skip}`, and
 * `footTipBoth` all three.
 */
export default {
  summary: '目標目錄中有 {count} 個同名項，請選擇對每一項的處理方式。',
  bulkLabel: '批量設定',
  footTip: '覆蓋 {cover} 項，跳過 {skip} 項',
  footTipMerge: '合併 {merge} 項，跳過 {skip} 項',
  footTipBoth: '覆蓋 {cover} 項，合併 {merge} 項，跳過 {skip} 項',
  allSkip: '全部跳過',
  allCover: '全部覆蓋',
  allMerge: '全部合併',
  allBoth: '全部覆蓋或合併',
  merge: '合併',
};
