/**
 * Texts for handling items whose names already exist in the target folder. The three `footTip`
 * variants sum up the choices for overwriting, merging or both: with cover 2, merge 1 and skip 3,
 * `footTipBoth` reads “覆盖 2 项，合并 1 项，跳过 3 项”.
 */
export default {
  summary: '目标目录中有 {count} 个同名项，请选择对每一项的处理方式。',
  bulkLabel: '批量设置',
  footTip: '覆盖 {cover} 项，跳过 {skip} 项',
  footTipMerge: '合并 {merge} 项，跳过 {skip} 项',
  footTipBoth: '覆盖 {cover} 项，合并 {merge} 项，跳过 {skip} 项',
  allSkip: '全部跳过',
  allCover: '全部覆盖',
  allMerge: '全部合并',
  allBoth: '全部覆盖或合并',
  merge: '合并',
} as const;
