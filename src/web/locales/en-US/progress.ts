export default {
  compress: 'Compressing',
  uncompress: 'Extracting',
};
