export default {
  compress: 'Compress',
  uncompress: 'Uncompress',
};
