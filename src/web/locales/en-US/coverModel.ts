/**
 * Words the choice between replacing, merging and skipping when names already exist. The summary
 * has a singular and a plural form, split by a bar, and the three footers differ in which counts
 * they need: replaced, merged or both, each with the skipped ones.
 */
export default {
  summary:
    'The target folder already contains {count} item with the same name. Choose what to do with it. | The target folder already contains {count} items with the same names. Choose what to do with each.',
  bulkLabel: 'Apply to all',
  footTip: '{cover} replaced, {skip} skipped',
  footTipMerge: '{merge} merged, {skip} skipped',
  footTipBoth: '{cover} replaced, {merge} merged, {skip} skipped',
  allSkip: 'Skip all',
  allCover: 'Replace all',
  allMerge: 'Merge all',
  allBoth: 'Replace and merge all',
  merge: 'Merge',
};
