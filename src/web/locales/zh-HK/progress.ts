export default {
  compress: '壓縮中',
  uncompress: '解壓中',
};
