export default {
  summary:
    'The target folder already contains {count} item(s) with the same name. Choose what to do with each.',
  bulkLabel: 'Bulk label',
  footTip: 'Replacing {cover} item(s), skipping {skip}',
  allSkip: 'All skip',
  allCover: 'All cover',
  skip: 'Skip',
  cover: 'Cover',
  table: {
    path: 'Name',
    handel: 'Action',
  },
};
